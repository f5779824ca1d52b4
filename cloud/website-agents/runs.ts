import { isDeepStrictEqual } from 'node:util';
import {
  assess,
  type Computer,
  computersOf,
  exclusionOf,
  isOnline,
  type Occasion,
  runnersOf,
  type Task,
  type Worker,
} from '../actions/index.ts';
import { type Database, written } from '../database/index.ts';
import { notFound } from '../http/refusal.ts';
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
  return assess(open, {
    workspaceId: instance.workspace_id,
    siteId,
    title: agent.name,
    behind: occasion,
    source: agentSource(agent, { siteId, agentId: agent.id, revision, parameters, extraContext }),
  });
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
    .select(['tasks.id', 'tasks.workspace_id', 'runner_policy'])
    .select(['tasks.user_id', 'tasks.device_id', 'tasks.selection'])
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
    const runner = await firstRunner(database, task, runnersOf(runner_policy, online));
    const assigned = {
      user_id: runner?.userId ?? null,
      device_id: runner?.computer?.device_id ?? null,
      selection: runner?.selection ?? null,
    };
    if (isDeepStrictEqual(assigned, { user_id, device_id, selection })) continue;
    await database
      .updateTable('tasks')
      .set(written<'tasks'>(assigned))
      .where('id', '=', task.id)
      .where('waiting', '=', true)
      .execute();
  }
}

async function firstRunner(
  database: Database,
  task: Pick<Task, 'id' | 'workspace_id'>,
  runners: readonly Worker[],
) {
  for (const runner of runners)
    if (runner.computer && !(await exclusionOf(database, task, runner))) return runner;
}
