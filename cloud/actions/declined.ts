import { alone, inTurn } from '../base/one-at-a-time.ts';
import { isMovedOn, type Store } from '../github/index.ts';
import { isAnswer, Refusal } from '../http/refusal.ts';
import { takeBack } from './branches/index.ts';
import type { StepChanges } from './steps.ts';
import { type Task, taskOf } from './tasks.ts';

/** Whoever takes it up again has it done anew. The staging website shows what was tried there until somebody puts it back. */
export function declined(task: Task, userId: string): StepChanges<'decline'> {
  const { delivery, outcome, live } = task;
  const siteId = delivery?.stage === 'staging' && delivery.targetSiteId;
  // What was only committed may have come there with another Action's changes of the same files.
  const state = outcome ? 'all' : isCommitted(task) ? 'nothing' : undefined;
  const isThere = siteId && state && !live;
  return {
    live: isThere ? { state, siteId, at: new Date().toISOString() } : live,
    queued_at: null,
    ...(isCommitted(task) && { declined_by: userId }),
  };
}

const isCommitted = ({ delivery, open_changes }: Task) =>
  open_changes ? open_changes.length > 0 : delivery?.artifact !== undefined;

/** Nobody has to be able to change the repository to decide so. Whoever pushes all the time has it tried again. */
export async function takeBackQuietly(store: Store, task: Task, userId: string) {
  if (!isCommitted(task)) return;
  await takeBack(store, task, userId).catch((error) => {
    if (!isAnswer(error) || isMovedOn(error)) throw error;
  });
}

/** Takes its changes off the branches. While those are out of reach, `takeBackLeft` tries it again. */
export async function takeBackDeclined(store: Store, task: Task) {
  if (!task.declined_by) return;
  try {
    await takeBackQuietly(store, task, task.declined_by);
  } catch (error) {
    if (error instanceof Refusal) return;
    throw error;
  }
  await store.database
    .updateTable('tasks')
    .set({ declined_by: null })
    .where('id', '=', task.id)
    .execute();
}

/** Whoever declined them has had no answer of their repositories. */
export const takeBackLeft = (store: Store) =>
  alone(store.database, 'changes of declined Actions', async () => {
    const left = await store.database
      .selectFrom('tasks')
      .select('id')
      .where('status', '=', 'declined')
      .where('declined_by', 'is not', null)
      .execute();
    for (const { id } of left)
      await inTurn(store.database, `decision about Action ${id}`, async () => {
        const task = await taskOf(store.database, id);
        if (task.status === 'declined') await takeBackDeclined(store, task);
      });
  });
