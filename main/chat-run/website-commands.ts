import { randomUUID } from 'node:crypto';
import { setTimeout as pause } from 'node:timers/promises';
import type { ToolActivityStep } from '../../shared/runs/index.ts';

export const WAITING_FOR_COMMAND = 'Waiting for the website command to finish';
const UNFINISHED_COMMAND_NOTE =
  'Trellane stopped a website command that was still running when this reply ended. Its result is unknown: check the website before running it again.';

const isCommand = ({ name }: ToolActivityStep) => name === 'SSH command' || name === 'ssh_command';
const runs = (step: ToolActivityStep) => isCommand(step) && step.state === 'running';

/** Waits until no command runs on the website's server. Answers the ids of those it has waited for. */
export async function websiteCommandsEnded(options: {
  steps: () => readonly ToolActivityStep[];
  signal: AbortSignal;
  /** Called once, when there is something to wait for. */
  waiting?: () => void;
  interval?: number;
}): Promise<string[]> {
  const { steps, signal, waiting, interval = 200 } = options;
  const waited = new Set<string>();
  while (!signal.aborted) {
    const running = steps().filter(runs);
    if (!running.length) break;
    if (!waited.size) waiting?.();
    for (const { id } of running) waited.add(id);
    await pause(interval, undefined, { signal }).catch(() => {});
  }
  return [...waited];
}

/** Keeps a reply open while its commands run, and shows that it waits. */
export async function holdReplyOpen(options: {
  activity: readonly ToolActivityStep[];
  signal: AbortSignal;
  show: (step: ToolActivityStep) => void;
  interval?: number;
}): Promise<string[]> {
  const { activity, signal, show, interval } = options;
  const step = { id: randomUUID(), name: WAITING_FOR_COMMAND };
  const waited = await websiteCommandsEnded({
    steps: () => activity,
    signal,
    waiting: () => show({ ...step, state: 'running' }),
    ...(interval && { interval }),
  });
  if (waited.length) show({ ...step, state: signal.aborted ? 'failed' : 'complete' });
  return waited;
}

/** One sentence on the commands that outlasted the writing of the reply. */
export function waitedCommandsNote(
  activity: readonly ToolActivityStep[],
  waited: readonly string[],
): string {
  const steps = activity.filter(({ id }) => waited.includes(id));
  if (!steps.length) return '';
  const several = steps.length > 1;
  const opening = several
    ? 'This reply was written while website commands were still running. Trellane kept the reply open until they ended'
    : 'This reply was written while a website command was still running. Trellane kept the reply open until the command ended';
  if (steps.every(({ state }) => state === 'complete'))
    return `${opening}, and ${several ? 'all of them' : 'it'} finished without an error.`;
  return several
    ? `${opening}, and the result of at least one could not be confirmed as successful. Check the website before running them again.`
    : `${opening}, and its result could not be confirmed as successful. Check the website before running it again.`;
}

/** The reply's text with a word on its commands. A stopped or failed reply stays as it is. */
export function endReply(options: {
  text: string;
  activity: readonly ToolActivityStep[];
  over: boolean;
  waited: readonly string[];
}): { text: string; changed: ToolActivityStep[] } {
  const { text, activity, over, waited } = options;
  if (over) return { text, changed: [] };
  const changed = activity
    .filter((step) => step.name === 'SSH command' && step.state === 'running')
    .map((step): ToolActivityStep => ({ ...step, state: 'failed' }));
  const others = activity.filter(({ id }) => !changed.some((step) => step.id === id));
  const notes = [waitedCommandsNote(others, waited), changed.length ? UNFINISHED_COMMAND_NOTE : ''];
  return { text: [text, ...notes].filter(Boolean).join('\n\n'), changed };
}
