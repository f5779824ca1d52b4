import { isDeepStrictEqual } from 'node:util';
import { sql } from 'kysely';
import type { RunnerPolicy } from '../../shared/cloud/index.ts';
import {
  assess,
  type Computer,
  computersOf,
  hasModel,
  isOnline,
  limitOf,
  type Occasion,
} from '../actions/index.ts';
import type { Database } from '../database/index.ts';
import { notFound } from '../http/refusal.ts';
import { atLeast, readAccess, steering } from '../rights/index.ts';
import { closedWebsites } from '../team/handed-over.ts';
import { agentById, agentSource } from './definitions.ts';

/** Has a website's agent make its rounds. Who does the work is decided once a computer is there for it. */
export async function runAgent(
  open: Database,
  siteAgentId: string,
  occasion: Occasion,
): Promise<string> {
  const instance = await open
    .selectFrom('site_agents')
    .innerJoin('websites', 'websites.id', 'site_id')
    .selectAll('site_agents')
    .select('workspace_id')
    .where('site_agents.id', '=', siteAgentId)
    .where('connected', '=', true)
    .executeTakeFirst();
  if (!instance) throw notFound('agent');
  const agent = agentById(instance.agent_id);
  const { site_id: siteId, revision, parameters, additional_context: extraContext } = instance;
  const wordsOf = instance.words_of;
  return assess(open, {
    workspaceId: instance.workspace_id,
    siteId,
    title: agent.name,
    occasion,
    source: agentSource(agent, {
      ...{ siteId, agentId: agent.id, revision, parameters, extraContext },
      ...(wordsOf && { wordsOf }),
    }),
  });
}

/** What the website tells its agent, word for word. */
export async function agentOrder(open: Database, siteAgentId: string) {
  const { parameters, additional_context } = await open
    .selectFrom('site_agents')
    .select(['parameters', 'additional_context'])
    .where('id', '=', siteAgentId)
    .executeTakeFirstOrThrow();
  return { id: siteAgentId, parameters, additional_context };
}

/**
 * Gives each agent's waiting work to the first of its runners whose computer is on and has time of its AI model. Until it has
 * begun, it follows whatever changes there, and waits for all of them when nobody is there.
 */
export async function assignAgentRuns(database: Database, now: Date) {
  const waiting = await database
    .selectFrom('tasks')
    .innerJoin('schedule_runs', 'schedule_runs.task_id', 'tasks.id')
    .innerJoin('schedules', 'schedules.id', 'schedule_id')
    .innerJoin('site_agents', 'site_agents.id', 'site_agent_id')
    .innerJoin('websites', 'websites.id', 'tasks.site_id')
    .select(['tasks.id', 'tasks.workspace_id'])
    .select(['tasks.user_id', 'tasks.device_id', 'tasks.selection'])
    .select(['websites.id as site_id', 'hosting_id', 'runner_policy'])
    .select(sql<string | null>`source->'instance'->>'wordsOf'`.as('words_of'))
    .where('waiting', '=', true)
    // Nobody begins there until it is restored.
    .where('websites.status', '!=', 'disabled')
    .execute();
  const computers = new Map<string, Computer[]>();
  for (const task of waiting) {
    const { workspace_id, runner_policy, user_id, device_id, selection } = task;
    const known = computers.get(workspace_id) ?? (await computersOf(database, workspace_id));
    computers.set(workspace_id, known);
    const online = known.filter((computer) => isOnline(computer, now));
    const runner = runner_policy && (await firstRunner(database, task, runner_policy, online));
    const isAssigned = runner
      ? isDeepStrictEqual(runner, { userId: user_id, deviceId: device_id, selection })
      : !user_id;
    if (isAssigned) continue;
    await database
      .updateTable('tasks')
      .set({
        user_id: runner?.userId ?? null,
        device_id: runner?.deviceId ?? null,
        selection: runner ? JSON.stringify(runner.selection) : null,
      })
      .where('id', '=', task.id)
      .where('waiting', '=', true)
      .execute();
  }
}

async function firstRunner(
  database: Database,
  {
    workspace_id,
    site_id,
    hosting_id,
    words_of,
  }: { workspace_id: string; site_id: string; hosting_id: string; words_of: string | null },
  { runners, excludedUserIds }: RunnerPolicy,
  online: readonly Computer[],
) {
  for (const runner of runners) {
    const { userId, deviceId, selection } = runner;
    const isReady = online.some(
      (computer) =>
        computer.user_id === userId &&
        computer.device_id === deviceId &&
        hasModel(computer, selection) &&
        !limitOf(computer, selection),
    );
    if (!isReady || excludedUserIds.includes(userId)) continue;
    const access = await readAccess(database, workspace_id, userId);
    const closed = await closedWebsites(database, workspace_id, userId);
    if (closed.has(site_id)) continue;
    const work = { workspaceId: workspace_id, siteId: site_id, workerId: userId };
    if (words_of && !(await steering(database, work, [words_of])).size) continue;
    if (access && atLeast(access.toSite({ id: site_id, hosting_id }), 'operate')) return runner;
  }
}
