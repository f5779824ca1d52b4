import { sql } from 'kysely';
import { type Database, transaction } from '../../database/index.ts';
import { leaseStart, presentSince } from '../../website-server/index.ts';
import { returnToPerson } from '../task/live.ts';
import { changeTask } from '../task/steps.ts';
import { lockedTask } from '../task/tasks.ts';

export const INTERRUPTED =
  'The connection to the task worker was interrupted. Inspect the conversation before retrying.';

/** Why an attempt ended whose computer can't say why it was silent, and others wait for the website. */
export const SILENT =
  'Nothing was heard of the computer for 15 minutes: it slept, was offline or was switched off. So that others can go on with the website, this attempt has ended. Look at what is live before you retry.';

/** Longer than a reply that keeps its computer from asking for work. */
export const LONGEST_ABSENCE = 60 * 60_000;

/**
 * Lets people go on with Actions whose next phase waits for a computer that does not come back. Should it come after
 * all, it still takes them.
 */
export async function releaseAbandoned(database: Database): Promise<void> {
  const since = new Date(Date.now() - LONGEST_ABSENCE);
  const { rows } = await sql<{ id: string }>`
    select id from tasks
    where status = 'in_progress' and waiting and error is null
      and not exists (
        select from task_events where task_id = tasks.id and created_at > ${since}
      )
      and not exists (
        select from (
          select workspace_id, user_id, device_id, seen_at from runner_devices
          union all
          select workspace_id, attempt.user_id, attempt.device_id, seen_at
          from task_attempts as attempt join tasks as own on own.id = task_id
        ) as computers
        where computers.workspace_id = tasks.workspace_id and computers.user_id = tasks.user_id
          and computers.seen_at > ${since}
          and (tasks.device_id is null or computers.device_id = tasks.device_id)
      )`.execute(database);
  for (const { id } of rows)
    await transaction(database, async (open) => {
      const task = await lockedTask(open, id);
      if (task.status !== 'in_progress' || !task.waiting || task.error) return;
      await changeTask(open, task, 'abandon', { error: INTERRUPTED }, { note: INTERRUPTED });
    });
}

/** When the reply was last heard of that has taken an Action up: by its access, or its own report. */
const lastHeard = sql<Date | null>`greatest(
  (
    select max(renewed_at) from project_runs
    where chat_id = taken_up_in and project_runs.incident_id = tasks.incident_id
  ),
  (
    select max((reply->>'at')::timestamptz) from messages
    where messages.id = tasks.incident_id and reply->>'state' = 'running'
  )
)`;

/**
 * Whether another reply carries the Action out at this moment: somebody else's, or one of this person in another
 * conversation or on another computer.
 */
export const isCarriedOutElsewhere = async (
  open: Database,
  taskId: string,
  reply: string,
): Promise<boolean> =>
  (await open
    .selectFrom('tasks')
    .select('tasks.id')
    .where('tasks.id', '=', taskId)
    .where('tasks.status', '=', 'in_progress')
    .where('incident_id', '!=', reply)
    .where(lastHeard, '>', presentSince())
    .executeTakeFirst()) !== undefined;

/**
 * A conversation had taken them up, and nothing has been heard of its reply since, or it is gone: they wait for the
 * person.
 */
export async function releaseFromConversations(database: Database): Promise<void> {
  const since = leaseStart();
  const { rows: left } = await sql<{ id: string }>`
    select id from tasks
    where status = 'in_progress' and not waiting and error is null
      and not exists (select from task_attempts where task_id = tasks.id and ended_at is null)
      and ${since} >= coalesce(${lastHeard}, taken_up_at, '-infinity')`.execute(database);
  for (const { id } of left)
    await transaction(database, async (open) => {
      const task = await lockedTask(open, id);
      if (task.status !== 'in_progress' || task.waiting || task.error) return;
      await returnToPerson(open, task);
    });
}
