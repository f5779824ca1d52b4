import type { RunnerPolicy } from '../../../shared/cloud/index.ts';
import type { AiSelection } from '../../../shared/runs/index.ts';
import type { Database } from '../../database/index.ts';
import type { Task } from '../task/tasks.ts';
import { type Computer, computersOf } from './computers.ts';

/** Somebody whose computer could carry out a waiting Action. */
export interface Worker {
  userId: string;
  /** None has asked for work yet. */
  computer?: Computer | undefined;
  selection: AiSelection | null;
  /** One of the runners of a website's agent, with an AI of its own. */
  isRunner?: true;
}

/**
 * The computers that could take up an Action, first whichever does so first: those of its person, or the runners of a
 * website's agent until its round belongs to one of them.
 */
export async function workersFor(database: Database, task: Task): Promise<Worker[]> {
  const { workspace_id, user_id: userId, device_id, selection = null } = task;
  const computers = await computersOf(database, workspace_id);
  if (!userId) return runnersFor(database, task, computers);
  const own = computers
    .filter((one) => one.user_id === userId && (!device_id || one.device_id === device_id))
    .sort((one, other) => +other.seen_at - +one.seen_at);
  return own.length
    ? own.map((computer) => ({ userId, computer, selection }))
    : [{ userId, selection }];
}

async function runnersFor(database: Database, { id }: Task, computers: readonly Computer[]) {
  const agent = await database
    .selectFrom('schedule_runs')
    .innerJoin('schedules', 'schedules.id', 'schedule_id')
    .innerJoin('site_agents', 'site_agents.id', 'site_agent_id')
    .select('runner_policy')
    .where('schedule_runs.task_id', '=', id)
    .executeTakeFirst();
  return runnersOf(agent?.runner_policy ?? null, computers);
}

/** The computers that a website has chosen for its agent, in their order. */
export const runnersOf = (policy: RunnerPolicy | null, computers: readonly Computer[]): Worker[] =>
  (policy?.runners ?? [])
    .filter(({ userId }) => !policy?.excludedUserIds.includes(userId))
    .map(({ userId, deviceId, selection }) => ({
      userId,
      computer: computers.find(
        ({ user_id, device_id }) => user_id === userId && device_id === deviceId,
      ),
      selection,
      isRunner: true,
    }));
