import type { Move, Store } from '../../../github/index.ts';
import { Refusal } from '../../../http/refusal.ts';
import { type Task, taskOf } from '../../task/tasks.ts';
import { type Artifact, artifactAt, pathsOf } from '../artifact.ts';
import { type ActionsChange, isGivenUp, isInReview, isPublished, openChanges } from './changes.ts';
import {
  demandTwoBranches,
  moveBranches,
  nextStaging,
  onBranches,
  type Staging,
  takenOff,
  titlesOf,
  type WebsiteBranches,
  without,
} from './website-branches.ts';

export type Published =
  /** Production holds it now. These files go to the website. */
  | { kind: 'published'; artifact: Artifact }
  /**
   * It left the staging branch, and is to be made once more on what production holds now. The staging website still has the
   * files that it brought there.
   */
  | { kind: 'anew'; reason: string; artifact?: Artifact };

/**
 * Brings what an Action has changed, and nothing else, from the staging branch to production. What others have committed
 * to either branch stays.
 */
export const publish = (
  store: Store,
  task: Pick<Task, 'id' | 'site_id' | 'title'>,
  userId: string,
  /** Refuses to have it made anew, before it leaves the staging branch for that. */
  demandAnew: () => Promise<void>,
): Promise<Published> =>
  onBranches(store, { siteId: task.site_id, userId }, async (branches) => {
    demandTwoBranches(branches);
    const { name, repository, names, author } = branches;
    // As it is called now: its owner may have renamed it.
    const { delivery } = await taskOf(store.database, task.id);
    if (delivery?.artifact?.repository !== name)
      return {
        kind: 'anew',
        reason: 'The website has another repository now. It is prepared anew there.',
      };
    const open = await openChanges(store.database, task.site_id, branches);
    const isOwn = (change: ActionsChange) => change.task.id === task.id;
    const staging = await nextStaging(
      branches,
      open,
      (change) => isGivenUp(change) && !isOwn(change),
    );
    const { production } = staging;

    // Production may hold a publication that was cut off before anybody noted it, and what was made there before its Action
    // took the way over staging. What counts as published by nobody leaves it now.
    const isEarly = (change: ActionsChange) =>
      !isOwn(change) &&
      change.on.includes('production') &&
      (isGivenUp(change) || isInReview(change));
    const early = staging.open.filter(isEarly);
    const withoutEarly = await takenOff(repository, production, early);
    const waiting = withoutEarly.builtUpon.filter(isInReview);
    if (waiting.length) throw waitsFor(waiting);

    const anew = async (change: ActionsChange): Promise<Published> => {
      await demandAnew();
      const conflict = { open, before: staging.before, change, isOwn };
      const reason = await takeOffToMakeAnew(store, branches, conflict);
      return { kind: 'anew', reason, artifact: delivery.artifact };
    };

    let { state } = withoutEarly;
    for (const change of staging.open.filter(isOwn)) {
      if (change.on.includes('production')) continue;
      if (change.isLost) return anew(change);
      const onTop = { ours: state, theirs: change.to, base: change.from };
      const { tree, conflicts } = await repository.join(onTop);
      if (conflicts.length) return anew(change);
      state = tree;
    }

    const changed = state === production ? [] : await repository.changedBetween(production, state);
    const revision = changed.length
      ? await repository.record({ tree: state, parents: [production], message: task.title, author })
      : production;
    const moves: Move[] = [];
    if (revision !== production)
      moves.push({ branch: names.production, from: production, to: revision });
    const head = await joined(branches, staging, {
      revision,
      published: staging.open.filter(isOwn),
    });
    if (head !== staging.before)
      moves.push({ branch: names.staging, from: staging.before, to: head });

    // Its own are on both until the Action says that it is published: whoever declines it instead takes them back.
    const openAfter = staging.open.map((change): ActionsChange => {
      if (isOwn(change)) return { ...change, on: ['staging', 'production'] };
      const hasLeft = early.includes(change) && !withoutEarly.builtUpon.includes(change);
      if (!hasLeft) return change;
      // What was made on production before its Action took the way over staging came there with the rest.
      return isInReview(change) ? { ...change, on: ['staging'] } : without(change, 'production');
    });
    const paths = new Set([...pathsOf(delivery), ...changed]);
    const artifact = await artifactAt(branches, revision, paths);
    // Whoever has to publish it once more delivers all of that.
    await store.database
      .updateTable('tasks')
      .set({ delivery: JSON.stringify({ ...delivery, artifact }) })
      .where('id', '=', task.id)
      .execute();
    await moveBranches(store, branches, { moves, open, openAfter });
    return { kind: 'published', artifact };
  });

/**
 * Staging's next commit. It joins staging with the one that production just got, so that Git takes both to hold that. The
 * files of staging mostly stay as they are, since the change came from there.
 */
async function joined(
  { repository, names, author }: WebsiteBranches,
  { head, production }: Staging,
  { revision, published }: { revision: string; published: readonly ActionsChange[] },
): Promise<string> {
  if (revision === production) return head;
  const both = { parents: [head, revision], author };
  const message = `Merge ${names.production} into ${names.staging}`;
  // It lacks some of it where the branch has been pushed anew since, or is another one.
  const commits = [production, ...published.map(({ to }) => to)];
  const held = await Promise.all(commits.map((commit) => repository.holds(head, commit)));
  if (held.every(Boolean)) return repository.record({ ...both, message, tree: head });
  const { tree, conflicts } = await repository.join({ ours: head, theirs: revision });
  // What can't be joined is said when staging is used next.
  return conflicts.length ? head : repository.record({ ...both, message, tree });
}

const waitsFor = (changes: readonly ActionsChange[]) =>
  new Refusal(
    409,
    `${titlesOf(changes)} changed the same lines and still waits for review. Publish or decline that first.`,
  );

/** Those can't be published before this one either. */
const standsBelow = (changes: readonly ActionsChange[]) =>
  new Refusal(
    409,
    `Before this can be published, it has to be prepared anew, but changes of the same lines wait for review: ${titlesOf(changes)}. Decline them, publish this, then reopen them.`,
  );

interface Conflict extends Pick<Staging, 'before' | 'open'> {
  /** The one that production can't take as it is. */
  change: ActionsChange;
  isOwn: (change: ActionsChange) => boolean;
}

/** Production lacks the lines that the change stands on, or has changed them since. Answers which of it. */
async function takeOffToMakeAnew(
  store: Store,
  branches: WebsiteBranches,
  { open, before, change, isOwn }: Conflict,
): Promise<string> {
  const { names } = branches;
  const others = open.filter(
    (other) => !isOwn(other) && other.on.includes('staging') && !isPublished(other),
  );
  const below: ActionsChange[] = [];
  for (const other of others) if (await standsOn(branches, change, other)) below.push(other);
  const waiting = below.filter(isInReview);
  if (waiting.length) throw waitsFor(waiting);

  // What rests would be below the next version, too. It stays noted until its Action goes on.
  const isLeaving = (other: ActionsChange) =>
    isOwn(other) || !(isInReview(other) || isPublished(other));
  const next = await nextStaging(branches, open, isLeaving);
  const stillThere = next.open.filter(
    (other) => (isOwn(other) || below.includes(other)) && other.on.includes('staging'),
  );
  if (stillThere.length) {
    const above = [];
    for (const other of others.filter(isInReview))
      for (const part of stillThere) if (await standsOn(branches, other, part)) above.push(other);
    if (above.length) throw standsBelow(above);
  }
  const isKnown = below.length > 0 || change.isLost;
  if (stillThere.length || (!isKnown && (await standsOnForeign(branches, { change, next }))))
    throw new Refusal(
      409,
      `Commits of the branch ${names.staging} that ${names.production} lacks have changed the same lines. Bring them to ${names.production} in the repository, then publish this Action.`,
    );
  const moves = [{ branch: names.staging, from: before, to: next.head }];
  const openAfter = next.open.map((other) => (isOwn(other) ? madeAnew(other) : other));
  await moveBranches(store, branches, { moves, open, openAfter });
  if (change.isLost) return `${names.staging} was pushed anew without it. It is prepared anew.`;
  return below.length
    ? `It stood on a change of ${titlesOf(below)} that was taken back. It is prepared anew without that.`
    : `${names.production} has changed the same lines meanwhile. It is prepared anew on them.`;
}

export const madeAnew = ({ isLost: _, ...change }: ActionsChange): ActionsChange => ({
  ...change,
  isMadeAnew: true,
});

/**
 * Whether the later change needs the earlier one: that can't be taken out from under it, or it can't be made without. What
 * others have built on the earlier one is in the way of both, and doesn't count.
 */
async function standsOn(
  { repository }: WebsiteBranches,
  later: ActionsChange,
  earlier: ActionsChange,
): Promise<boolean> {
  if (!(await repository.holds(later.to, earlier.to))) return false;
  const takenOut = async (ours: string) =>
    (await repository.join({ ours, theirs: earlier.from, base: earlier.to })).conflicts;
  const made = async (ours: string) =>
    (await repository.join({ ours, theirs: later.to, base: later.from })).conflicts;
  const others = await takenOut(later.from);
  if ((await takenOut(later.to)).some((path) => !others.includes(path))) return true;
  const anyway = await made(earlier.to);
  return (await made(earlier.from)).some((path) => !anyway.includes(path));
}

/** Whether people's own commits on the staging branch are what production lacks: they would be there once more. */
async function standsOnForeign(
  { repository }: WebsiteBranches,
  { change, next }: { change: ActionsChange; next: Staging },
): Promise<boolean> {
  const base = await repository.partingOf(change.from, next.production);
  if (!base) return true;
  const apart = { ours: base, theirs: change.to, base: change.from };
  const { conflicts } = await repository.join(apart);
  if (!conflicts.length) return false;
  const differing = await repository.changedBetween(next.production, next.head);
  return conflicts.some((path) => differing.includes(path));
}
