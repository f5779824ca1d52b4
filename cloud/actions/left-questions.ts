import type { Database } from '../database/index.ts';
import { changeTask, hasOpenQuestion, type Task } from './tasks.ts';

/**
 * Where a schedule's last look at the website has asked something that nobody has answered, or was cut off before it
 * could go on with the answer, the next one takes that along.
 */
export async function takeAlong(
  open: Database,
  { scheduleId, taskId }: { scheduleId: string; taskId: string },
) {
  const asked = await open
    .selectFrom('tasks')
    .selectAll()
    .where('id', 'in', (run) =>
      run.selectFrom('schedule_runs').select('task_id').where('schedule_id', '=', scheduleId),
    )
    .where('phase', '=', 'generate')
    .where('question', 'is not', null)
    .where('waiting', '=', false)
    .where('status', '!=', 'declined')
    .where(({ or, eb }) =>
      or([eb('status', 'in', ['waiting_for_user', 'backlog']), eb('error', 'is not', null)]),
    )
    .orderBy('queued_at')
    .forUpdate()
    .execute();
  for (const before of asked) {
    const [status, kind] = before.error
      ? (['in_progress', 'stopped'] as const)
      : (['complete', 'complete'] as const);
    await changeTask(open, before, { status, question: null }, { kind });
    await open
      .updateTable('tasks')
      .set({
        status: hasOpenQuestion(before) ? 'waiting_for_user' : 'queued',
        question: JSON.stringify(before.question),
      })
      .where('id', '=', taskId)
      .execute();
  }
}

/** The schedule's next look came due while this one was under way, and waits already. Else both would ask the same. */
export async function leaveToNext(open: Database, { id, phase }: Task) {
  if (phase !== 'generate') return;
  const next = await open
    .selectFrom('schedule_runs')
    .innerJoin('tasks', 'tasks.id', 'task_id')
    .select(['schedule_id as scheduleId', 'task_id as taskId'])
    .where('schedule_id', 'in', (run) =>
      run.selectFrom('schedule_runs').select('schedule_id').where('task_id', '=', id),
    )
    .where('waiting', '=', true)
    .where('question', 'is', null)
    .orderBy('due_at', 'desc')
    .limit(1)
    // A computer may be taking it up at this moment.
    .forUpdate('tasks')
    .skipLocked()
    .executeTakeFirst();
  if (next) await takeAlong(open, next);
}
