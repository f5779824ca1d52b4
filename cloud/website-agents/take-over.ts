import type { RunnerPolicy } from '../../shared/cloud/index.ts';
import { type Database, transaction } from '../database/index.ts';
import { Refusal } from '../http/refusal.ts';
import { type AgentOfWebsite, approveRuns, lockedInstance } from './instances.ts';
import { ascribeRuns } from './runs.ts';
import { textOf, wordsOfAgent } from './wording.ts';

interface Computer extends Omit<RunnerPolicy['runners'][number], 'userId'> {
  /** What its person has read of the agent's instructions. */
  read?: string | undefined;
}

/**
 * Puts another computer of a person in the place of their former one among an agent's runners. Its schedule and the other
 * runners stay. Answers the instructions instead where somebody has written them whose words don't count on that computer.
 */
export const takeOverAgent = (
  database: Database,
  place: AgentOfWebsite,
  { read, ...computer }: Computer,
): Promise<{ unread?: string }> =>
  transaction(database, async (open) => {
    const instance = await lockedInstance(open, place);
    const policy = instance?.connected && instance.runner_policy;
    const { userId } = place;
    const former = policy ? policy.runners.findIndex((runner) => runner.userId === userId) : -1;
    if (!policy || former < 0)
      throw new Refusal(409, 'Set up this agent and choose who runs it first.');
    const text = textOf(place.agentId, instance);
    const isForeign = instance.words_of !== null && instance.words_of !== userId;
    if (isForeign && read !== text) return { unread: text };
    const own = { userId, ...computer };
    const isOwn = (runner: typeof own) =>
      runner.userId === userId && runner.deviceId === own.deviceId;
    const others = policy.runners.filter((runner, at) => at !== former && !isOwn(runner));
    const runners = others.toSpliced(Math.min(former, others.length), 0, own);
    const saved = { ...instance, policy: { ...policy, runners } };
    const changed = await open
      .updateTable('site_agents')
      .set({
        revision: instance.revision + 1,
        runner_policy: JSON.stringify(saved.policy),
        words_of: await wordsOfAgent(open, place, instance, saved),
      })
      .where('id', '=', instance.id)
      .returningAll()
      .executeTakeFirstOrThrow();
    if (isForeign) {
      await approveRuns(open, instance.id, 'saved');
      await ascribeRuns(open, changed);
    }
    await open
      .updateTable('schedules')
      .set({ device_id: runners[0]?.deviceId ?? null })
      .where('site_agent_id', '=', instance.id)
      .execute();
    return {};
  });
