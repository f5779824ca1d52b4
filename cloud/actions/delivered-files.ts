import { branchesOf, type Store, sourceOfWebsite } from '../github/index.ts';
import { Refusal } from '../http/refusal.ts';
import { type Artifact, artifactAt, pathsOf } from './artifact.ts';
import type { Attempt } from './attempts.ts';
import { broughtTo, filesToBring } from './branches/index.ts';
import { takeOffLeft } from './declined.ts';
import { isTriedFirst } from './source.ts';
import { type Task, taskOf } from './tasks.ts';

type Delivery = Task['delivery'];
type Step = Pick<Attempt, 'id' | 'task_id' | 'site_id' | 'phase'>;

/** The way of an Action to its website, with the files that this attempt has to bring there, or to look for. */
export async function deliveryFor(store: Store, attempt: Step): Promise<Delivery> {
  const task = await taskOf(store.database, attempt.task_id);
  if (!task.delivery?.artifact) return task.delivery;
  if (attempt.phase === 'qa') return asItStandsThere(store, attempt, task);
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
 * The files that an attempt would have to bring by now, and has not: they were changed on their branch meanwhile, or belong to
 * what was. While nobody tells, there are none: the next delivery brings them.
 */
export async function filesChangedSince(
  store: Store,
  { task_id, site_id: siteId }: Pick<Step, 'task_id' | 'site_id'>,
): Promise<string[]> {
  const task = await taskOf(store.database, task_id);
  const { delivery } = task;
  if (!delivery?.artifact) return [];
  try {
    const branch = await deliveredBranch(store, task);
    if (!branch) return [];
    const { bound, head } = branch;
    const changed = await bound.repository.changedBetween(delivery.artifact.revision, head);
    const brought = pathsOf(delivery).filter((path) => !changed.includes(path));
    const files = await filesToBring(store.database, bound.repository, { task, siteId, head });
    return [...files].filter((path) => !brought.includes(path));
  } catch (error) {
    if (error instanceof Refusal) return [];
    throw error;
  }
}

/** Others may have changed the same files since they were prepared, and would be undone. */
async function asBranchHolds(
  store: Store,
  { id, site_id: siteId }: Step,
  task: Task,
): Promise<Delivery> {
  const { delivery } = task;
  const branch = await deliveredBranch(store, task);
  if (!delivery || !branch) return delivery;
  const { bound, head } = branch;
  const paths = await filesToBring(store.database, bound.repository, { task, siteId, head });
  const newest = { ...delivery, artifact: await artifactAt(bound, head, paths) };
  await store.database
    .updateTable('tasks')
    .set({ delivery: JSON.stringify(newest) })
    .where('id', '=', task.id)
    .execute();
  const source = JSON.stringify({ repository: bound.name, revision: head, paths: [...paths] });
  await store.database.updateTable('task_attempts').set({ source }).where('id', '=', id).execute();
  return newest;
}

/**
 * Somebody else’s delivery may have come to the same files between the work and its check. What people have brought there
 * themselves only the website can tell.
 */
export async function asItStandsThere(
  store: Store,
  { site_id }: Pick<Step, 'site_id'>,
  task: Task,
): Promise<Delivery> {
  const { delivery } = task;
  const bound = delivery?.artifact && (await sourceOfWebsite(store, task.site_id));
  if (!delivery?.artifact || bound?.name !== delivery.artifact.repository) return delivery;
  let { artifact } = delivery;
  const brought = await broughtTo(store.database, site_id);
  const revisionOf = (path: string) =>
    brought.get(path)?.revisions[0] ?? delivery.artifact?.revision;
  const paths = pathsOf(delivery);
  for (const revision of new Set(paths.map(revisionOf)))
    if (revision && revision !== artifact.revision && (await bound.repository.has(revision))) {
      const later = paths.filter((path) => revisionOf(path) === revision);
      artifact = withFiles(artifact, await artifactAt(bound, revision, new Set(later)));
    }
  return { ...delivery, artifact };
}

/** The same with others in the place of its own. */
function withFiles(artifact: Artifact, newer: Artifact): Artifact {
  const others = pathsOf({ artifact: newer });
  const files = artifact.files.filter(({ path }) => !others.includes(path));
  const removed = artifact.removed?.filter((path) => !others.includes(path)) ?? [];
  const gone = [...removed, ...(newer.removed ?? [])];
  const { removed: _, ...same } = artifact;
  return { ...same, files: [...files, ...newer.files], ...(gone.length > 0 && { removed: gone }) };
}
