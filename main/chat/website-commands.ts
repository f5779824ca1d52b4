/*
 * Lets a reply wait for the website commands it left running and then adds to its text how they
 * came out. holdReplyOpen goes first and returns the ids it waited for, which endReply needs; both
 * ask the same WebsiteCommands.
 */
import { randomUUID } from 'node:crypto';
import { type ToolActivityStep, WAITING_FOR_COMMAND } from '../../shared/runs/index.ts';
import type { WebsiteCommands } from '../website-access/commands/index.ts';

const UNFINISHED_COMMAND_NOTE =
  'Trellane stopped a website command that was still running when this reply ended. Its result is unknown: check the website before running it again.';

/** Keeps a reply open while its commands run, and shows for which ones it waits. */
export async function holdReplyOpen(options: {
  commands: WebsiteCommands;
  signal: AbortSignal;
  show: (step: ToolActivityStep) => void;
  interval?: number;
}): Promise<string[]> {
  const { commands, signal, show, interval } = options;
  const progress = { kind: 'working', message: WAITING_FOR_COMMAND } as const;
  // One id for all reports, so the wait remains a single step.
  const step = { id: randomUUID(), name: WAITING_FOR_COMMAND, progress };
  const waited = await commands.ended({
    signal,
    waiting: (ids) => {
      const message = ids.map(commands.textOf).filter(Boolean).join('; ');
      show({ ...step, state: 'running', ...(message && { progress: { ...progress, message } }) });
    },
    ...(interval && { interval }),
  });
  // Without a command to wait for, no step appears at all.
  if (waited.length) show({ ...step, state: signal.aborted ? 'failed' : 'complete' });
  return waited;
}

/** The reply's text with a word on its commands. A stopped or failed reply stays as it is. */
export function endReply(options: {
  text: string;
  activity: readonly ToolActivityStep[];
  commands: WebsiteCommands;
  over: boolean;
  waited: readonly string[];
}): { text: string; changed: ToolActivityStep[] } {
  const { text, activity, commands, over, waited } = options;
  if (over) return { text, changed: [] };
  const running = commands.running();
  const changed = activity
    .filter(({ id }) => running.includes(id))
    .map((step): ToolActivityStep => ({ ...step, state: 'failed' }));
  // A command that still runs gets the other note. Having waited for a and b with b still running,
  // the first note covers a, and b's step turns to failed.
  const ended = waited.filter((id) => !running.includes(id));
  const notes = [
    commands.waitedNote(ended, 'reply'),
    changed.length ? UNFINISHED_COMMAND_NOTE : '',
  ];
  return { text: [text, ...notes].filter(Boolean).join('\n\n'), changed };
}
