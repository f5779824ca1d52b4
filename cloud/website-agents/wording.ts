import { isDeepStrictEqual } from 'node:util';
import type { AgentInstance, RunnerPolicy } from '../../shared/cloud/index.ts';
import type { Database, Row } from '../database/index.ts';
import { demandSteering, wordsOfSaved } from '../rights/index.ts';
import { agentById } from './definitions.ts';

type Told = Pick<AgentInstance, 'parameters' | 'additional_context'>;

interface Saving {
  workspaceId: string;
  siteId: string;
  agentId: string;
  userId: string;
  byAgent?: boolean | undefined;
}

/** Whose words an agent's settings are from now on. Refused where somebody's computer would follow them that may not. */
export async function wordsOfAgent(
  open: Database,
  { workspaceId, siteId, agentId, userId, byAgent }: Saving,
  known: Row<'site_agents'> | undefined,
  saved: Told & { policy: RunnerPolicy | null },
): Promise<string | null> {
  const words = writtenIn(agentId, saved);
  if (!words.length) return null;
  const place = { workspaceId, siteId };
  const former = known?.words_of ?? null;
  const before = known ? writtenIn(agentId, known) : [];
  const isSame = isDeepStrictEqual(words, before);
  const writer = await wordsOfSaved(open, place, { userId, byAgent, former, isSame });
  // Beside words of its own somebody's AI has left there what they have yet to read.
  const isLeft = before.some((word) => words.some((one) => isDeepStrictEqual(one, word)));
  const wordsOf = writer ?? (byAgent && isLeft ? former : null);
  if (wordsOf)
    for (const { userId: workerId } of saved.policy?.runners ?? [])
      await demandSteering(open, { ...place, workerId }, wordsOf);
  return wordsOf;
}

/** The same for people to read. */
export const textOf = (agentId: string, told: Told): string =>
  writtenIn(agentId, told)
    .map((word) => (typeof word === 'string' ? word : word[1]))
    .map((word) => (typeof word === 'string' ? word : JSON.stringify(word)))
    .join('\n\n');

/** What somebody has put into words. Whatever can only be chosen says nothing of its own. */
function writtenIn(agentId: string, { parameters, additional_context }: Told) {
  const { fields } = agentById(agentId);
  const isChosen = ([key, value]: [string, unknown]) => {
    const field = fields.find((one) => one.key === key);
    const isWord = typeof value === 'string' ? value.trim() !== '' : typeof value === 'object';
    return field && (!isWord || field.options?.includes(String(value)));
  };
  const typed = Object.entries(parameters).filter((parameter) => !isChosen(parameter));
  return [...typed.sort(), ...(additional_context.trim() ? [additional_context] : [])];
}
