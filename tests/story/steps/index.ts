import { ACTIONS } from './actions.ts';
import { COMPUTERS } from './computers.ts';
import { CONVERSATIONS } from './conversations.ts';
import { DOCUMENTS } from './documents.ts';
import { GENERAL } from './general.ts';
import { REPOSITORIES } from './repositories.ts';
import { SCHEDULES } from './schedules.ts';
import type { Step } from './step.ts';
import { TEAM } from './team.ts';
import { TIME } from './time.ts';
import { TOGETHER } from './together.ts';
import { WEBSITES } from './websites.ts';

/** What can happen, and how often beside the others. A new row is told from the next story on. */
export const STEPS: readonly Step[] = [
  ...ACTIONS,
  ...COMPUTERS,
  ...CONVERSATIONS,
  ...DOCUMENTS,
  ...GENERAL,
  ...REPOSITORIES,
  ...SCHEDULES,
  ...TEAM,
  ...TOGETHER,
  ...WEBSITES,
  ...TIME,
];
