import type { Database } from '../database/index.ts';
import type { Attempt } from './attempts.ts';
import { leftBehind } from './commands.ts';
import type { Task } from './tasks.ts';

/**
 * What an attempt that ended early leaves on its website. What an earlier one has left there stays, and the way back is
 * the backup from before all of them.
 */
export async function liveAfter(
  open: Database,
  task: Task,
  attempt: Attempt,
): Promise<Task['live']> {
  const before = liveBefore(task, attempt);
  const command = await open
    .selectFrom('attempt_commands')
    .select('id')
    .where('attempt_id', '=', attempt.id)
    .limit(1)
    .executeTakeFirst();
  const at = new Date().toISOString();
  if (!command) return before ?? { state: 'nothing', siteId: attempt.site_id, at };
  const backup = before?.backup ?? (await backupOf(open, attempt));
  return { state: 'part', siteId: attempt.site_id, at, ...(backup && { backup }) };
}

/** The whole of it is there, whether or not it turns out right. */
export async function allLive(open: Database, task: Task, attempt: Attempt): Promise<Task['live']> {
  const backup = liveBefore(task, attempt)?.backup ?? (await backupOf(open, attempt));
  const at = new Date().toISOString();
  return { state: 'all', siteId: attempt.site_id, at, ...(backup && { backup }) };
}

const liveBefore = ({ live }: Task, { site_id }: Attempt) =>
  live?.siteId === site_id ? live : undefined;

async function backupOf(open: Database, { backup, user_id, device_id }: Attempt) {
  if (!backup) return;
  const computer = await open
    .selectFrom('runner_devices')
    .select('name')
    .where('user_id', '=', user_id)
    .where('device_id', '=', device_id)
    .executeTakeFirst();
  return { ...backup, computer: computer?.name ?? '', deviceId: device_id };
}

/** Whether a command that the Action has left behind still runs. */
export const runsOn = async (database: Database, task: Pick<Task, 'id'>): Promise<boolean> =>
  (await leftBehind(database).where('former.task_id', '=', task.id).limit(1).execute()).length > 0;
