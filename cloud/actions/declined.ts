import { sql } from 'kysely';
import { alone, inTurn } from '../base/one-at-a-time.ts';
import { isMovedOn, type Store } from '../github/index.ts';
import { isAnswer, Refusal } from '../http/refusal.ts';
import { takeAside, takeBack } from './branches/index.ts';
import { removeDeclined } from './removals.ts';
import type { StepChanges } from './steps.ts';
import { isAtRest, type Task, taskOf } from './tasks.ts';

/** Whoever takes it up again has it done anew. */
export const declined = (task: Task, userId: string): StepChanges<'decline'> => ({
  live: task.live,
  queued_at: null,
  ...(isCommitted(task) && { declined_by: userId }),
});

/** Its branches may have something of it, or only its websites. */
const isCommitted = ({ delivery, open_changes }: Task) =>
  delivery?.artifact !== undefined || (open_changes?.length ?? 0) > 0;

export const takeBackQuietly = async (store: Store, task: Task, userId: string) => {
  if (isCommitted(task)) await quietly(takeBack(store, task, userId));
};

/** Nobody has to be able to change the repository to decide so. Whoever pushes all the time has it tried again. */
const quietly = <Result>(work: Promise<Result>) =>
  work.catch((error) => {
    if (!isAnswer(error) || isMovedOn(error)) throw error;
    return undefined;
  });

/**
 * Takes off the branches what others are not to deliver: all that was declined, which leaves the websites, too, and what
 * rests before it is live. While they are out of reach, `takeOffLeft` tries it again.
 */
export async function takeOff(store: Store, task: Task) {
  if (!task.declined_by) return;
  try {
    if (task.status === 'declined') {
      if (isCommitted(task))
        await asWhoeverMay(store, task, (userId) => takeBack(store, task, userId).then(() => true));
      const isRemoved = removeDeclined(
        store,
        await taskOf(store.database, task.id),
        task.declined_by,
      );
      if (!(await isRemoved)) return;
    } else if (
      (await asWhoeverMay(store, task, (userId) => takeAside(store, task, userId))) === false
    )
      return;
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

/**
 * Whoever has stopped or declined it may not change the repository, or not any more: then it leaves in the name of those who
 * have committed it. Nothing where none of them may.
 */
async function asWhoeverMay(
  store: Store,
  task: Task,
  work: (userId: string) => Promise<boolean>,
): Promise<boolean | undefined> {
  const attempts = task.open_changes?.flatMap(({ attempt }) => attempt ?? []) ?? [];
  const makers = attempts.length
    ? await store.database
        .selectFrom('task_attempts')
        .select('user_id')
        .where('id', 'in', attempts)
        .execute()
    : [];
  const names = [task.declined_by, ...makers.map(({ user_id }) => user_id)];
  for (const userId of new Set(names.flatMap((name) => name ?? []))) {
    const isGone = await quietly(work(userId));
    if (isGone !== undefined) return isGone;
  }
  return undefined;
}

/** Its change was joined to its branch for somebody who may not have the Action go on after all. */
export async function takeOffAgain(store: Store, taskId: string, userId: string) {
  const task = await taskOf(store.database, taskId);
  if (!isAtRest(task) || task.waiting || !task.open_changes?.length) return;
  const declined_by = task.declined_by ?? userId;
  await store.database.updateTable('tasks').set({ declined_by }).where('id', '=', taskId).execute();
  await takeOff(store, { ...task, declined_by });
}

/**
 * Nobody was there to do so when they came to rest, the repositories have not answered, or others had built on them. The
 * newest leaves first, and an older one may be able to after it.
 */
export const takeOffLeft = (store: Store, siteId?: string) =>
  alone(store.database, `changes of resting Actions ${siteId ?? ''}`, async () => {
    const tried: string[] = [];
    for (;;) {
      const next = await store.database
        .selectFrom('tasks')
        .select('id')
        .where('declined_by', 'is not', null)
        .$if(siteId !== undefined, (own) => own.where('site_id', '=', siteId ?? ''))
        .$if(tried.length > 0, (others) => others.where('id', 'not in', tried))
        .orderBy(sql`open_changes -> -1 ->> 'at'`, (order) => order.desc().nullsLast())
        .executeTakeFirst();
      if (!next) return;
      tried.push(next.id);
      await takeOffNow(store, next.id);
    }
  });

/** The same for an Action that may have come to rest a moment ago. */
export async function takeOffNow(store: Store, taskId: string) {
  const task = () => taskOf(store.database, taskId);
  if ((await task()).declined_by)
    await inTurn(store.database, `decision about Action ${taskId}`, async () =>
      takeOff(store, await task()),
    );
}
