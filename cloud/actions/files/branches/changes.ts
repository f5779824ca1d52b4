import { sql } from 'kysely';
import { type Database, transaction } from '../../../database/index.ts';
import { branchesOf, type Repository, type Store, sourceOfWebsite } from '../../../github/index.ts';
import { type BranchRole, isAtRest, lockedTask, type Task } from '../../task/tasks.ts';
import type { Artifact } from '../artifact.ts';

/**
 * What an Action has committed to the website's repository, until it is verified on production or taken back. While the
 * Action rests, it may be on no branch.
 */
export interface OpenChange {
  /** The commit that was reviewed, and the Action's own on top of it. */
  from: string;
  to: string;
  at: string;
  /** The branches that hold it. */
  on: BranchRole[];
  /** The attempt that has made it, which may hand it over once more. */
  attempt?: string;
  /** The same once a branch holds this commit: nobody may be left to note it when it has moved. */
  next?: { branch: string; commit: string; on: BranchRole[] };
  /** Nobody has its commits any more, as after a forced push: no branch holds it. */
  isLost?: boolean;
  /** Its Action makes the same once more, so that nobody needs this one. */
  isMadeAnew?: boolean;
  /** Its Action has begun anew without it, ordered by somebody who could not take it off the staging branch. */
  isLeft?: boolean | undefined;
}

/** An Action's open change, beside those of others. */
export interface ActionsChange extends OpenChange {
  task: Pick<Task, 'id' | 'title' | 'status' | 'delivery'>;
}

/** Nobody will decide about it any more. */
export const isGivenUp = (change: ActionsChange) =>
  change.task.status === 'declined' || isLeftOnStaging(change);

export const isLeftOnStaging = ({ isLeft, on }: OpenChange) =>
  isLeft === true && !on.includes('production');

/** A change that waits for somebody who looks at the staging website. */
export const isInReview = (change: ActionsChange) =>
  change.task.delivery?.stage === 'staging' &&
  change.task.status !== 'complete' &&
  !isGivenUp(change);

/** Production was given it, and keeps it unless somebody declines it. */
export const isPublished = (change: ActionsChange) =>
  change.on.includes('production') && !isGivenUp(change) && !isInReview(change);

/** The open changes of all of a website's Actions, oldest first. */
export async function openChanges(
  database: Database,
  siteId: string,
  { name, repository }: { name: string; repository: Repository },
): Promise<ActionsChange[]> {
  const tasks = await database
    .selectFrom('tasks')
    .select(['id', 'title', 'status', 'delivery', 'open_changes'])
    .where('site_id', '=', siteId)
    .where(sql<boolean>`open_changes is distinct from '[]'`)
    .execute();
  const all: ActionsChange[] = [];
  for (const { open_changes, ...task } of tasks) {
    // One that begins anew on another route has none, and may have left something on the staging branch.
    const artifact = task.delivery?.artifact;
    if (!open_changes || (artifact && artifact.repository !== name)) continue;
    for (const change of open_changes) all.push({ ...(await asItIs(repository, change)), task });
  }
  return all.sort((one, other) => (one.at < other.at ? -1 : 1));
}

async function asItIs(
  repository: Repository,
  { next, ...change }: OpenChange,
): Promise<OpenChange> {
  const head = next && (await repository.headOf(next.branch, 'history'));
  const hasMoved = head && (await repository.holds(head, next.commit));
  const on = hasMoved ? next.on : change.on;
  // What came to no branch has nothing to lose.
  const isThere =
    !on.length || ((await repository.has(change.from)) && (await repository.has(change.to)));
  return isThere ? { ...change, on } : { ...change, on: [], isLost: true };
}

/**
 * Notes on which branches the changes are now. What an Action has committed meanwhile stays noted, and whoever publishes a
 * lost change has to hear of that.
 */
export async function saveOpenChanges(
  database: Database,
  before: readonly ActionsChange[],
  after: readonly ActionsChange[],
): Promise<void> {
  for (const id of new Set(before.map(({ task }) => task.id)))
    await transaction(database, async (open) => {
      const now = await open
        .selectFrom('tasks')
        .select('open_changes')
        .where('id', '=', id)
        .forUpdate()
        .executeTakeFirst();
      const changes = (now?.open_changes ?? []).flatMap((noted) => {
        const known = after.find(({ task, to }) => task.id === id && to === noted.to);
        if (!known) return noted;
        const { task: _, ...change } = known;
        const isOpen = change.on.length > 0 || !(isGivenUp(known) || change.isMadeAnew);
        return isOpen ? { ...change, isLeft: noted.isLeft } : [];
      });
      await save(open, id, changes);
    });
}

/** Others had built on what was declined, and some of that has left now: so it can leave, too, in this person's name. */
export async function letDeclinedLeave(
  database: Database,
  changes: readonly ActionsChange[],
  userId: string,
): Promise<void> {
  const ids = changes.flatMap(({ task, on }) =>
    task.status === 'declined' && on.length ? task.id : [],
  );
  if (ids.length)
    await database
      .updateTable('tasks')
      .set({ declined_by: userId })
      .where('id', 'in', ids)
      .where('status', '=', 'declined')
      .where('declined_by', 'is', null)
      .execute();
}

interface NewChange {
  artifact: Artifact;
  made: OpenChange;
  /** Those that are not needed any more. */
  replaced: readonly OpenChange[];
}

/** Notes a change before its branch gets it. Answers how to forget that. */
export const noteChange = (
  database: Database,
  taskId: string,
  { artifact, made, replaced }: NewChange,
) =>
  transaction(database, async (open) => {
    const before = await lockedTask(open, taskId);
    const route: NonNullable<Task['delivery']> = before.delivery ?? {
      mode: 'production',
      stage: 'production',
    };
    const note = (
      on: Database,
      { delivery, open_changes }: Pick<Task, 'delivery' | 'open_changes'>,
    ) =>
      on
        .updateTable('tasks')
        .set({
          delivery: delivery && JSON.stringify(delivery),
          open_changes: open_changes && JSON.stringify(open_changes),
        })
        .where('id', '=', taskId)
        .execute();
    const changes = [...(route.changes ?? []), { from: made.from, to: made.to }];
    const delivery = { ...route, artifact, changes };
    const others = (before.open_changes ?? []).filter(
      ({ to }) => !replaced.some((change) => change.to === to),
    );
    await note(open, { delivery, open_changes: [...others, made] });
    return () => note(database, before);
  });

const save = (database: Database, taskId: string, changes: readonly OpenChange[]) =>
  database
    .updateTable('tasks')
    .set({ open_changes: JSON.stringify(changes) })
    .where('id', '=', taskId)
    .execute();

/** The Action begins anew. Whoever works on the staging branch next takes off what it still has there. */
export async function leaveChanges(
  open: Database,
  { id, open_changes }: Pick<Task, 'id' | 'open_changes'>,
): Promise<void> {
  const left = open_changes?.map((change) => ({ ...change, isLeft: true }));
  if (left) await save(open, id, left);
}

/** The branches that hold what an Action has changed, while that waits for nobody but a person. */
export async function isHeldBy(
  store: Store,
  task: Pick<Task, 'id' | 'site_id' | 'status' | 'error' | 'open_changes'>,
): Promise<string | undefined> {
  if (!isAtRest(task)) return;
  const names = await branchesOf(store.database, task.site_id);
  const changes = await knownChanges(store, task);
  const roles = (['staging', 'production'] as const).filter((role) =>
    changes.some(({ on }) => on.includes(role)),
  );
  return roles.map((role) => names[role]).join(', ') || undefined;
}

/** The branch that still holds for review what an Action has changed, as far as production lacks it. */
export async function isUnpublishedOn(
  store: Store,
  { id, site_id, open_changes }: Pick<Task, 'id' | 'site_id' | 'open_changes'>,
): Promise<string | undefined> {
  const source = open_changes?.length ? await sourceOfWebsite(store, site_id) : undefined;
  if (!source) return;
  const { repository } = source;
  const { staging, production } = await branchesOf(store.database, site_id);
  const changes = await openChanges(store.database, site_id, source);
  const head = await repository.headOf(production, 'history');
  for (const { task, on, from, to, isLeft } of changes) {
    if (task.id !== id || !on.includes('staging') || on.includes('production') || isLeft) continue;
    if (!head || !(await isHeldIn(repository, head, { from, to }))) return staging;
  }
}

/**
 * Whether a branch has the change. Somebody may have made the same one there, or merged it and changed the lines once more;
 * and a branch that has merged it may have given it back since.
 */
export async function isHeldIn(
  repository: Repository,
  head: string,
  { from, to }: Pick<OpenChange, 'from' | 'to'>,
): Promise<boolean> {
  const isMerged = await repository.holds(head, to);
  const [theirs, base] = isMerged ? [from, to] : [to, from];
  const { tree, conflicts } = await repository.join({ ours: head, theirs, base });
  const isSame = !conflicts.length && !(await repository.changedBetween(head, tree)).length;
  return isMerged ? !isSame : isSame;
}

/** Only the repository knows what came of a move that nobody could note. */
async function knownChanges(
  store: Store,
  { id, site_id, open_changes }: Parameters<typeof isHeldBy>[1],
) {
  const changes = open_changes ?? [];
  const source = changes.some(({ next }) => next) && (await sourceOfWebsite(store, site_id));
  if (!source) return changes;
  const known = await openChanges(store.database, site_id, source).catch(() => undefined);
  return known?.filter(({ task }) => task.id === id) ?? changes;
}
