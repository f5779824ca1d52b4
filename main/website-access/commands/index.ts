import { setTimeout as pause } from 'node:timers/promises';
import type { ToolActivityStep } from '../../../shared/runs/index.ts';

/** Nobody sits before an Action and stops a command that hangs. */
export const UNATTENDED_COMMAND_LIMIT = 30 * 60_000;

type Step = Pick<ToolActivityStep, 'id' | 'name' | 'state'>;

const isWebsiteCommand = ({ name }: Step) => name === 'SSH command' || name === 'ssh_command';
export const runsOnWebsite = (step: Step) => isWebsiteCommand(step) && step.state === 'running';

/** Waits until no command runs on the website's server. Answers the ids of those it has waited for. */
export async function websiteCommandsEnded(options: {
  steps: () => readonly Step[];
  signal: AbortSignal;
  /** In milliseconds. */
  limit?: number;
  /** Called with what runs, when there is something to wait for and whenever that changes. */
  waiting?: (ids: readonly string[]) => void;
  interval?: number;
}): Promise<string[]> {
  const { steps, signal, limit = Number.POSITIVE_INFINITY, waiting, interval = 200 } = options;
  const waited = new Set<string>();
  const began = Date.now();
  let told = '';
  while (!signal.aborted && Date.now() - began < limit) {
    const running = steps().filter(runsOnWebsite);
    if (!running.length) break;
    const ids = running.map(({ id }) => id);
    if (ids.join() !== told) waiting?.(ids);
    told = ids.join();
    for (const id of ids) waited.add(id);
    await pause(interval, undefined, { signal }).catch(() => {});
  }
  return [...waited];
}

interface ToolSessions {
  getProviderSession(key: string): unknown;
  retainProviderSession(key: string, nextMessageId?: string): void;
}

/** After its turn an AI tool may be closed, and a command that it has left running would end with it. */
export async function whileToolIsHeld<Result>(
  sessions: ToolSessions,
  session: { key: string; nextMessageId?: string } | undefined,
  wait: () => Promise<Result>,
): Promise<Result> {
  if (session) sessions.getProviderSession(session.key);
  const result = await wait();
  if (session) sessions.retainProviderSession(session.key, session.nextMessageId);
  return result;
}

/** One sentence on the commands that outlasted the writing of a reply or of an Action's report. */
export function waitedCommandsNote(
  activity: readonly Step[],
  waited: readonly string[],
  work: 'reply' | 'task' = 'reply',
): string {
  const steps = activity.filter(({ id }) => waited.includes(id));
  if (!steps.length) return '';
  const several = steps.length > 1;
  const [written, kept] =
    work === 'reply' ? ['This reply', 'the reply open'] : ['This report', 'the task running'];
  const opening = several
    ? `${written} was written while website commands were still running. Trellane kept ${kept} until they ended`
    : `${written} was written while a website command was still running. Trellane kept ${kept} until the command ended`;
  if (steps.every(({ state }) => state === 'complete'))
    return `${opening}, and ${several ? 'all of them' : 'it'} finished without an error.`;
  return several
    ? `${opening}, and the result of at least one could not be confirmed as successful. Check the website before running them again.`
    : `${opening}, and its result could not be confirmed as successful. Check the website before running it again.`;
}
