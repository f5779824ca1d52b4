import { setTimeout as pause } from 'node:timers/promises';
import type { ChannelState } from '../relay/index.ts';

/** Nobody sits before an Action and stops a command that hangs. */
export const UNATTENDED_COMMAND_LIMIT = 30 * 60_000;
const LONGEST_TEXT = 200;

interface Waiting {
  signal: AbortSignal;
  /** In milliseconds. */
  limit?: number;
  /** Called with what runs, when there is something to wait for and whenever that changes. */
  waiting?: (ids: readonly string[]) => void;
  interval?: number;
}

export type WebsiteCommands = ReturnType<typeof createWebsiteCommands>;

/** The commands that a reply or an Action runs on websites' servers, as their SSH clients tell of them. */
export function createWebsiteCommands() {
  const commands = new Map<string, { state: ChannelState; text: string }>();
  const running = () => [...commands].flatMap(([id, { state }]) => (state === 'running' ? id : []));
  return {
    note(id: string, state: ChannelState, command: string) {
      commands.set(id, { state, text: command.replace(/\s+/g, ' ').trim().slice(0, LONGEST_TEXT) });
    },
    running,
    /** It may hold a password: it is shown, and saved nowhere. */
    textOf: (id: string) => commands.get(id)?.text ?? '',

    /** Waits until none runs any more. Answers the ids of those it has waited for. */
    async ended({ signal, limit = Number.POSITIVE_INFINITY, waiting, interval = 200 }: Waiting) {
      const waited = new Set<string>();
      const began = Date.now();
      let told = '';
      while (!signal.aborted && Date.now() - began < limit) {
        const ids = running();
        if (!ids.length) break;
        if (ids.join() !== told) waiting?.(ids);
        told = ids.join();
        for (const id of ids) waited.add(id);
        await pause(interval, undefined, { signal }).catch(() => {});
      }
      return [...waited];
    },

    /** One sentence on those that outlasted the writing of a reply or of an Action's report. */
    waitedNote(waited: readonly string[], work: 'reply' | 'task'): string {
      const states = waited.flatMap((id) => commands.get(id)?.state ?? []);
      return states.length ? waitedNote(states, work) : '';
    },
  };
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

function waitedNote(states: readonly ChannelState[], work: 'reply' | 'task'): string {
  const several = states.length > 1;
  const [written, kept] =
    work === 'reply' ? ['This reply', 'the reply open'] : ['This report', 'the task running'];
  const opening = several
    ? `${written} was written while website commands were still running. Trellane kept ${kept} until they ended`
    : `${written} was written while a website command was still running. Trellane kept ${kept} until the command ended`;
  if (states.every((state) => state === 'complete'))
    return `${opening}, and ${several ? 'all of them' : 'it'} finished without an error.`;
  return several
    ? `${opening}, and the result of at least one could not be confirmed as successful. Check the website before running them again.`
    : `${opening}, and its result could not be confirmed as successful. Check the website before running it again.`;
}
