import { inTurn } from '../../../base/one-at-a-time.ts';
import {
  branchesOf,
  isMovedOn,
  type Move,
  type Repository,
  type Store,
  type WebsiteSource,
  websiteSource,
} from '../../../github/index.ts';
import { Refusal } from '../../../http/refusal.ts';
import type { BranchRole } from '../../task/tasks.ts';
import {
  type ActionsChange,
  isGivenUp,
  isPublished,
  letDeclinedLeave,
  saveOpenChanges,
} from './changes.ts';

/** The repository of a website, as one person changes its two branches. */
export interface WebsiteBranches extends WebsiteSource {
  author: { id: string; name: string; email: string };
  names: Record<BranchRole, string>;
}

const TRIES = 3;

/** Works on the branches while nobody else of the service does. Whoever pushes meanwhile has it begin anew. */
export const onBranches = <Result>(
  store: Store,
  { siteId, userId }: { siteId: string; userId: string },
  work: (branches: WebsiteBranches) => Promise<Result>,
): Promise<Result> =>
  inTurn(store.database, `branches of website ${siteId}`, async () => {
    const source = await websiteSource(store, siteId, userId, 'write');
    const { staging } = await branchesOf(store.database, siteId);
    const author = await store.database
      .selectFrom('users')
      .select(['id', 'name', 'email'])
      .where('id', '=', userId)
      .executeTakeFirstOrThrow();
    const branches = { ...source, author, names: { staging, production: source.branch } };
    for (let tries = 1; ; tries++)
      try {
        return await work(branches);
      } catch (error) {
        if (tries === TRIES || !isMovedOn(error)) throw error;
      }
  });

interface Moving {
  moves: readonly Move[];
  /** The open changes as they lie before that, and as they lie afterwards, in the same order. */
  open: readonly ActionsChange[];
  openAfter: readonly ActionsChange[];
}

/**
 * Moves the branches, and notes where the open changes lie then. They were noted before, too: this may be ended in the
 * middle, and the answer of a push may get lost.
 */
export async function moveBranches(
  { database }: Pick<Store, 'database'>,
  { repository, author }: WebsiteBranches,
  { moves, open, openAfter }: Moving,
) {
  const [first] = moves;
  if (first) {
    const { branch, to: commit } = first;
    const moving = open.map((change, at) => {
      const { on } = openAfter[at] ?? change;
      return { ...change, next: { branch, commit, on } };
    });
    await saveOpenChanges(database, open, moving);
    await repository.move(author, moves);
  }
  await saveOpenChanges(database, open, openAfter);
  const isThere = (at: number, role: BranchRole) => openAfter[at]?.on.includes(role) === true;
  if (open.some(({ on }, at) => on.some((role) => !isThere(at, role))))
    await letDeclinedLeave(database, openAfter, author.id);
}

/** Refuses to try changes on the branch that is live. */
export function demandTwoBranches({ names }: Pick<WebsiteBranches, 'names'>) {
  if (names.staging === names.production)
    throw new Refusal(
      409,
      `Staging and production have the same branch, ${names.production}. Give staging a branch of its own in the website’s publishing settings, then try again.`,
    );
}

/** The newest commit of one of the two. A missing staging branch has yet to be made. */
export const headOn = ({ repository, names, liveCommit }: WebsiteBranches, role: BranchRole) =>
  role === 'production' ? liveCommit('history') : repository.headOf(names.staging, 'history');

export async function productionHead(branches: WebsiteBranches): Promise<string> {
  const head = await headOn(branches, 'production');
  if (!head) throw new Refusal(409, 'The website’s repository holds no source yet.');
  return head;
}

interface TakenOff {
  /** A commit, or the state of one to come. */
  state: string;
  /**
   * Those that had to stay, as others have built on the same lines. What the same Action had done before stays noted with
   * them: it would come back when they leave.
   */
  builtUpon: ActionsChange[];
}

/** Takes changes out of a state, the newest first. */
export async function takenOff(
  repository: Repository,
  state: string,
  changes: readonly ActionsChange[],
): Promise<TakenOff> {
  const builtUpon: ActionsChange[] = [];
  let bare = state;
  for (const change of changes.toReversed()) {
    const backwards = { ours: bare, theirs: change.from, base: change.to };
    const { tree, conflicts } = await repository.join(backwards);
    const isBelow = builtUpon.some(({ task }) => task.id === change.task.id);
    if (conflicts.length || isBelow) builtUpon.push(change);
    if (!conflicts.length) bare = tree;
  }
  const isSame = bare === state || !(await repository.changedBetween(state, bare)).length;
  return { state: isSame ? state : bare, builtUpon };
}

/** The titles of the Actions, each once. */
export const titlesOf = (changes: readonly ActionsChange[]) =>
  [...new Set(changes.map(({ task }) => `“${task.title}”`))].join(', ');

export interface Staging {
  /** Its newest commit; nothing while there is none. */
  before: string | undefined;
  /** What it is to be next. */
  head: string;
  production: string;
  /** All open changes, as they lie then. */
  open: ActionsChange[];
}

/**
 * What the staging branch is to hold before anything else happens there: nothing of what was declined, and all that
 * production holds. The given changes leave it, too.
 */
export async function nextStaging(
  branches: WebsiteBranches,
  open: readonly ActionsChange[],
  leaving: (change: ActionsChange) => boolean = (change) =>
    isGivenUp(change) && !change.on.includes('production'),
): Promise<Staging> {
  const production = await productionHead(branches);
  const before = await headOn(branches, 'staging');
  const wanted = open.filter((change) => change.on.includes('staging') && leaving(change));
  const { head: bare, builtUpon } = await takeBackOn(branches, before ?? production, wanted);
  const isGone = (change: ActionsChange) => wanted.includes(change) && !builtUpon.includes(change);
  const openAfter = open.map((change) => (isGone(change) ? without(change, 'staging') : change));
  const merged = await withProduction(branches, bare, { production, open: openAfter });
  // Production may have brought some of it once more.
  const again = wanted.filter((change) => isGone(change) && change.on.includes('production'));
  const { head } = await takeBackOn(branches, merged, again);
  return { before, production, open: openAfter, head };
}

/** Commits on top of a branch's newest commit what takes these changes back. */
export async function takeBackOn(
  { repository, author }: WebsiteBranches,
  head: string,
  changes: readonly ActionsChange[],
): Promise<{ head: string; builtUpon: ActionsChange[] }> {
  const { state, builtUpon } = await takenOff(repository, head, changes);
  if (state === head) return { head, builtUpon };
  const gone = changes.filter((change) => !builtUpon.includes(change));
  const message = `Take back ${titlesOf(gone.length ? gone : changes)}`;
  return {
    head: await repository.record({ tree: state, parents: [head], message, author }),
    builtUpon,
  };
}

export const without = (change: ActionsChange, role: BranchRole): ActionsChange => ({
  ...change,
  on: change.on.filter((one) => one !== role),
});

/** Brings the newest of production to staging, unless it changes what is in review there: that is seen when it is published. */
async function withProduction(
  { repository, names, author }: WebsiteBranches,
  head: string,
  { production, open }: Pick<Staging, 'production' | 'open'>,
): Promise<string> {
  if (await repository.holds(head, production)) return head;
  if (await repository.holds(production, head)) return production;
  const merged = (tree: string) => {
    const message = `Merge ${names.production} into ${names.staging}`;
    return repository.record({ tree, parents: [head, production], message, author });
  };
  const { tree, conflicts } = await repository.join({ ours: head, theirs: production });
  if (!conflicts.length) return merged(tree);
  const whole = await asProductionKeeps(repository, head, open);
  const all = await followed(repository, { from: head, state: whole, production });
  if (all && !all.conflicts.length) return merged(all.tree);
  const inReview = open.filter((one) => one.on.includes('staging') && !isPublished(one));
  const { state } = await takenOff(repository, whole, inReview);
  const own = await followed(repository, { from: head, state, production });
  if (own && !own.conflicts.length) return head;
  const [file = ''] = own ? own.conflicts : conflicts;
  throw new Refusal(
    409,
    `The branches ${names.staging} and ${names.production} have changed the same lines of ${file}. Merge ${names.production} into ${names.staging} in the repository, then try again.`,
  );
}

/** With what only staging could give back: others have built on it on production, and their lines hold. */
async function asProductionKeeps(
  repository: Repository,
  head: string,
  open: readonly ActionsChange[],
): Promise<string> {
  let state = head;
  for (const { from, to, on } of open) {
    if (on.includes('staging') || !on.includes('production')) continue;
    const { tree, conflicts } = await repository.join({ ours: state, theirs: to, base: from });
    if (!conflicts.length) state = tree;
  }
  return state;
}

const MOST_STEPS = 100;

/**
 * Joins a state of staging with production, commit by commit where need be: production may have changed once more what was
 * published from staging while the branches could not be merged.
 */
async function followed(
  repository: Repository,
  { from, state, production }: { from: string; state: string; production: string },
) {
  const base = await repository.partingOf(from, production);
  if (!base) return;
  const atOnce = await repository.join({ ours: state, theirs: production, base });
  if (!atOnce.conflicts.length) return atOnce;
  const steps: { commit: string; parent: string }[] = [];
  for (let next = production; !(await repository.holds(from, next)); ) {
    const step = await repository.parentOf(next);
    if (!step || steps.length === MOST_STEPS) return atOnce;
    steps.unshift(step);
    next = step.parent;
  }
  let tree = state;
  for (const { commit, parent } of steps) {
    const joined = await repository.join({ ours: tree, theirs: commit, base: parent });
    if (joined.conflicts.length) return joined;
    tree = joined.tree;
  }
  return { tree, conflicts: [] };
}
