import { sql } from 'kysely';
import { alone, inTurn } from '../../base/one-at-a-time.ts';
import type { Database } from '../../database/index.ts';
import type { Store } from '../../github/index.ts';
import { Refusal } from '../../http/refusal.ts';
import type { StepChanges } from '../task/steps.ts';
import { isAtRest, isOnBranches, type Task, taskOf } from '../task/tasks.ts';
import { takeOffBranches } from './branches/index.ts';
import { removeDeclined } from './removals.ts';

// Others are to deliver nothing that was declined or undone, or rests before it is live. It is marked with somebody in whose
// name it leaves the branches, and what was declined leaves the websites after that.

/** Whoever takes it up again has it done anew. Its branches may have something of it, or only its websites. */
export const declined = (task: Task, userId: string): StepChanges<'decline'> => ({
  live: task.live,
  queued_at: null,
  ...((task.delivery?.artifact || task.open_changes?.length) && { declined_by: userId }),
});

/** Has an Action’s change leave its branch again: it was joined for somebody who may not have the Action go on after all. */
export async function leaveAgain(database: Database, taskId: string, userId: string) {
  const task = await taskOf(database, taskId);
  if (isAtRest(task) && !task.waiting && task.open_changes?.length)
    await database
      .updateTable('tasks')
      .set({ declined_by: task.declined_by ?? userId })
      .where('id', '=', taskId)
      .execute();
}

/**
 * Takes off all that is still to leave. Nobody was there to do so before, the repositories have not answered, or others had
 * built on it. The newest leaves first, and an older one may be able to after it. Before an Action is delivered, that of its
 * website leaves also in the name of whoever has ordered this.
 */
export const takeOffLeft = (store: Store, next?: Pick<Task, 'site_id' | 'user_id'>) =>
  alone(store.database, `changes of resting Actions ${next?.site_id ?? ''}`, async () => {
    const tried: string[] = [];
    for (;;) {
      const left = await store.database
        .selectFrom('tasks')
        .select('id')
        .where('declined_by', 'is not', null)
        .$if(next !== undefined, (own) => own.where('site_id', '=', next?.site_id ?? ''))
        .$if(tried.length > 0, (others) => others.where('id', 'not in', tried))
        .orderBy(sql`open_changes -> -1 ->> 'at'`, (order) => order.desc().nullsLast())
        .executeTakeFirst();
      if (!left) return;
      tried.push(left.id);
      await takeOff(store, left.id, next?.user_id);
    }
  });

/** Takes a single Action off its branches, where it is to leave. Nobody decides about it meanwhile. */
export async function takeOff(store: Store, taskId: string, deliverer?: string | null) {
  const { database } = store;
  if (!(await taskOf(database, taskId)).declined_by) return;
  await inTurn(database, `decision about Action ${taskId}`, async () => {
    const task = await taskOf(database, taskId);
    const { declined_by } = task;
    if (!declined_by) return;
    const isForGood = task.status === 'declined';
    try {
      let isGone: boolean | undefined;
      for (const userId of [declined_by, ...(await makersOf(database, task)), deliverer])
        if (userId) isGone ??= await takeOffBranches(store, { task, userId, isForGood });
      // None of them may change the repository, but whoever delivers next.
      if (isGone === undefined && isOnBranches(task)) return;
      const isDone = isForGood
        ? await removeDeclined(store, await taskOf(database, taskId), declined_by)
        : isGone !== false;
      if (!isDone) return;
    } catch (error) {
      if (error instanceof Refusal) return;
      throw error;
    }
    await database
      .updateTable('tasks')
      .set({ declined_by: null })
      .where('id', '=', taskId)
      .execute();
  });
}

/**
 * Those who have committed it. Whoever has stopped or declined it may not change the repository, or not any more: then it
 * leaves in their name.
 */
async function makersOf(database: Database, { open_changes }: Task): Promise<string[]> {
  const attempts = open_changes?.flatMap(({ attempt }) => attempt ?? []) ?? [];
  if (!attempts.length) return [];
  const makers = await database
    .selectFrom('task_attempts')
    .select('user_id')
    .distinct()
    .where('id', 'in', attempts)
    .execute();
  return makers.map(({ user_id }) => user_id);
}
