import { sql } from 'kysely';
import type { Database } from '../database/index.ts';
import { branchesOf, type Store, sourceOfWebsite } from '../github/index.ts';
import { Refusal } from '../http/refusal.ts';
import { artifactAt, pathsOf } from './artifact.ts';
import type { Attempt } from './attempts.ts';
import { broughtByOthers } from './branches/index.ts';
import { takeOffLeft } from './declined.ts';
import { isTriedFirst } from './source.ts';
import { changeTask } from './steps.ts';
import { lockedTask, type Task, taskOf } from './tasks.ts';

type Delivery = Task['delivery'];
type Step = Pick<Attempt, 'id' | 'task_id' | 'site_id' | 'phase'>;

/** The way of an Action to its website, with the files that this attempt has to bring there, or to look for. */
export async function deliveryFor(store: Store, attempt: Step): Promise<Delivery> {
  const task = await taskOf(store.database, attempt.task_id);
  if (!task.delivery?.artifact) return task.delivery;
  if (attempt.phase === 'qa') return asItStandsThere(store.database, attempt, task);
  return attempt.phase === 'execute' ? asBranchHolds(store, attempt, task) : task.delivery;
}

/** The branch from which an Action is delivered, as it stands now and without what rests. */
async function deliveredBranch(store: Store, task: Task) {
  const bound = await sourceOfWebsite(store, task.site_id);
  if (!bound || bound.name !== task.delivery?.artifact?.repository) return;
  await takeOffLeft(store, task.site_id);
  const { staging } = await branchesOf(store.database, task.site_id);
  const { repository, branch } = bound;
  const head =
    (isTriedFirst(task) && (await repository.headOf(staging, 'now'))) ||
    (await repository.headOf(branch, 'now'));
  return head ? { bound, head } : undefined;
}

/**
 * Those of the files that an attempt has brought to the website that were changed on their branch meanwhile. While nobody
 * tells, there are none: the next delivery brings them.
 */
export async function filesChangedSince(
  store: Store,
  { task_id }: Pick<Step, 'task_id'>,
): Promise<string[]> {
  const task = await taskOf(store.database, task_id);
  const { delivery } = task;
  if (!delivery?.artifact) return [];
  try {
    const branch = await deliveredBranch(store, task);
    if (!branch) return [];
    const { bound, head } = branch;
    const changed = await bound.repository.changedBetween(delivery.artifact.revision, head);
    return pathsOf(delivery).filter((path) => changed.includes(path));
  } catch (error) {
    if (error instanceof Refusal) return [];
    throw error;
  }
}

/** Others may have changed the same files since they were prepared, and would be undone. */
async function asBranchHolds(store: Store, { id, site_id }: Step, task: Task): Promise<Delivery> {
  const { delivery } = task;
  const branch = await deliveredBranch(store, task);
  if (!delivery || !branch) return delivery;
  const { bound, head } = branch;
  // What was declined leaves the staging website with the next files that come there.
  const declined = isTriedFirst(task) ? await declinedOn(store.database, site_id) : [];
  const paths = new Set([...pathsOf(delivery), ...declined.flatMap(pathsOf)]);
  const newest = { ...delivery, artifact: await artifactAt(bound, head, paths) };
  await store.database
    .updateTable('tasks')
    .set({ delivery: JSON.stringify(newest) })
    .where('id', '=', task.id)
    .execute();
  const source = JSON.stringify({ repository: bound.name, revision: head });
  await store.database.updateTable('task_attempts').set({ source }).where('id', '=', id).execute();
  return newest;
}

/**
 * Somebody else’s delivery may have come to the same files between the work and its check. What people have brought there
 * themselves only the website can tell.
 */
export async function asItStandsThere(
  database: Database,
  { site_id }: Pick<Step, 'site_id'>,
  task: Task,
): Promise<Delivery> {
  const { delivery } = task;
  if (!delivery?.artifact) return delivery;
  const since = database
    .selectFrom('task_attempts')
    .select(({ fn }) => fn.max('ended_at').as('at'))
    .where('task_id', '=', task.id)
    .where('phase', '=', 'execute')
    .$asScalar();
  const later = await broughtByOthers(database, { taskId: task.id, siteId: site_id, since })
    .where(sql<boolean>`tasks.delivery ->> 'stage' = ${delivery.stage}`)
    .execute();
  const stands = new Map(contentsOf(delivery));
  for (const newer of later.flatMap((other) => contentsOf(other.delivery)))
    if (stands.has(newer[0])) stands.set(...newer);
  const files = [...stands].flatMap(([path, content]) =>
    content === undefined ? [] : [{ path, content }],
  );
  const removed = [...stands.keys()].filter((path) => stands.get(path) === undefined);
  const { removed: _, ...artifact } = delivery.artifact;
  return {
    ...delivery,
    artifact: { ...artifact, files, ...(removed.length > 0 && { removed }) },
  };
}

/** By the paths; nothing of a file that was removed. */
const contentsOf = (delivery: Delivery): [string, string | undefined][] => {
  const { files = [], removed = [] } = delivery?.artifact ?? {};
  return [
    ...files.map(({ path, content }): [string, string] => [path, content]),
    ...removed.map((path): [string, undefined] => [path, undefined]),
  ];
};

/** What a staging website still shows of declined Actions. */
async function declinedOn(database: Database, siteId: string): Promise<Delivery[]> {
  const tasks = await declinedThere(database, siteId).execute();
  return tasks.map(({ delivery }) => delivery);
}

const declinedThere = (database: Database, siteId: string) =>
  database
    .selectFrom('tasks')
    .select(['id', 'delivery'])
    .where('status', '=', 'declined')
    .where(sql<boolean>`${siteId} in (live ->> 'siteId', delivery ->> 'triedOn')`)
    .where(sql<boolean>`delivery -> 'artifact' is not null`);

/** These files stand on the website now. Declined Actions that had changed no others are gone from there. */
export async function notePutBack(open: Database, siteId: string, delivery: Delivery) {
  const brought = new Set(pathsOf(delivery));
  if (!brought.size || delivery?.stage !== 'staging') return;
  for (const { id, delivery: declined } of await declinedThere(open, siteId).execute())
    if (pathsOf(declined).every((path) => brought.has(path)))
      await forgetTried(open, await lockedTask(open, id), siteId);
}

async function forgetTried(open: Database, task: Task, siteId: string) {
  const { live, delivery } = task;
  const { at = '', wasLive } = live ?? {};
  const left = wasLive ? ({ state: 'nothing', siteId, at, wasLive } as const) : null;
  await changeTask(open, task, 'put_back', {
    live: live?.siteId === siteId ? left : live,
    delivery: delivery && { ...delivery, triedOn: undefined },
  });
}
