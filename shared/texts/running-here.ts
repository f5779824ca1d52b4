import type { Locale } from '../../locales/index.ts';
import type { RunningHere } from '../bridge/index.ts';
import { translate } from './translate.ts';

const RUNNING = {
  replies: 'common.signOutReplies',
  commands: 'common.signOutCommands',
  terminals: 'common.signOutTerminals',
} as const satisfies Record<keyof RunningHere, string>;

/** One sentence for each kind of work that runs on this computer; none where nothing does. */
export const runningHereTexts = (locale: Locale, running: Partial<RunningHere>): string[] =>
  (Object.keys(RUNNING) as (keyof RunningHere)[])
    .filter((kind) => running[kind])
    .map((kind) => translate(locale, RUNNING[kind], { count: `${running[kind]}` }));
