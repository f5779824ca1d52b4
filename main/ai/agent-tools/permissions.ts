import { withSignals } from '../../base/time-limit/index.ts';
import type { AgentTools, InteractionOptions } from '../providers/index.ts';
import type { AgentToolOptions } from './options.ts';

type Permits = AgentToolOptions['permits'];
type Wanted = Parameters<Permits>[0];
interface Reply {
  userId: string;
  chatId: string;
  provider: 'Claude' | 'Codex';
  interaction: InteractionOptions;
}

/** What the question shows, where that isn't what an agent has sent. */
const SUBJECTS: Partial<Record<Wanted['kind'], string>> = {
  press: 'page',
  words: 'words',
};

/** What people have allowed the app's own tools. What lies elsewhere is allowed for a whole conversation, until the app ends. */
export function createPermissions({ permission }: Pick<AgentTools, 'permission'>) {
  const allowed = new Set<string>();

  /** An answer holds for the reply at least: an agent that was refused doesn't ask until it is let. */
  return function permissionsOf({ userId, chatId, provider, interaction }: Reply): Permits {
    const answers = new Map<string, Promise<boolean>>();
    async function ask({ detail, ...wanted }: Wanted, signal = interaction.signal) {
      const { id: _, ...topic } = { id: undefined, ...wanted };
      const question = {
        message: '',
        topic: { provider, ...topic },
        subject: detail ? [{ name: SUBJECTS[topic.kind] ?? 'input', text: detail }] : [],
        choices: ['allow' as const, 'deny' as const],
      };
      return (await permission(question, { ...interaction, signal })) === 'allow';
    }
    const askOnce = (wanted: Wanted) =>
      wanted.kind === 'words'
        ? readOnce([userId, wanted.id].join(), interaction.signal, (signal) => ask(wanted, signal))
        : ask(wanted);
    return async (wanted) => {
      if (wanted.kind === 'press') return ask(wanted);
      const question = [userId, chatId, wanted.id].join();
      if (allowed.has(question)) return true;
      const answer = answers.get(question) ?? askOnce(wanted);
      answers.set(question, answer);
      if (!(await answer)) return false;
      allowed.add(question);
      return true;
    };
  };
}
export type Permissions = ReturnType<typeof createPermissions>;

/** By person and words, all that waits at this moment until they have read those. */
const reading = new Map<string, Set<AbortController>>();

/** Several replies may begin together. Once the person has allowed one of them to follow the words, no other one asks. */
async function readOnce(
  words: string,
  signal: AbortSignal,
  ask: (signal: AbortSignal) => Promise<boolean>,
): Promise<boolean> {
  const isRead = new AbortController();
  const all = reading.get(words) ?? new Set();
  reading.set(words, all.add(isRead));
  try {
    const isAllowed = await withSignals([signal, isRead.signal], ask);
    if (isAllowed) for (const other of all) other.abort();
    return isAllowed;
  } catch (error) {
    if (isRead.signal.aborted && !signal.aborted) return true;
    throw error;
  } finally {
    all.delete(isRead);
    if (!all.size) reading.delete(words);
  }
}
