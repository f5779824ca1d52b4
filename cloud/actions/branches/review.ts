import type { Change, Store } from '../../github/index.ts';
import { Refusal } from '../../http/refusal.ts';
import type { Attempt } from '../attempts.ts';
import type { Task } from '../tasks.ts';
import { openChanges } from './changes.ts';
import { demandTwoBranches, moveBranches, nextStaging, onBranches } from './website-branches.ts';

/** The staging branch as the next change is made on it. A missing one begins with what production holds. */
export const reviewedHead = (store: Store, { site_id }: Pick<Task, 'site_id'>, userId: string) =>
  onBranches(store, { siteId: site_id, userId }, async (branches) => {
    demandTwoBranches(branches);
    const { name, repository, names } = branches;
    const open = await openChanges(store.database, site_id, branches);
    const { before, head, production, open: left } = await nextStaging(branches, open);
    if (head !== before) {
      const moves = [{ branch: names.staging, from: before, to: head }];
      await moveBranches(store, branches, { moves, open, left });
    }
    return {
      name,
      repository,
      revision: head,
      former: await repository.versionsIn({ of: [head], without: production }),
    };
  });

/** Commits a change on what was reviewed, and joins it with what has come to the staging branch since. */
export const commitForReview = (
  store: Store,
  {
    siteId,
    userId,
    source,
  }: { siteId: string; userId: string; source: NonNullable<Attempt['source']> },
  change: Pick<Change, 'message' | 'files'>,
) =>
  onBranches(store, { siteId, userId }, async ({ name, repository, author, names }) => {
    if (name !== source.repository) throw movedElsewhere();
    const commit = await repository.prepare({ ...change, parent: source.revision, author });
    const head = await repository.headOf(names.staging, 'history');
    const both = { ours: head ?? commit, theirs: commit, base: source.revision };
    const { tree, conflicts } =
      head && head !== source.revision ? await repository.join(both) : { tree: '', conflicts: [] };
    if (conflicts.length)
      throw new Refusal(
        409,
        `Somebody has changed the same lines of ${conflicts[0]} meanwhile. Retry this Action.`,
      );
    const { message } = change;
    const to =
      head && tree
        ? await repository.record({ tree, parents: [head, commit], message, author })
        : commit;
    await repository.move(author, [{ branch: names.staging, from: head, to }]);
    return { name, repository, commit };
  });

export const movedElsewhere = () =>
  new Refusal(409, 'The website’s repository was changed meanwhile. Retry this Action.');
