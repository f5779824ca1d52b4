import fs from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { gitLibrary, listCommit, localFile, newestKnown, sameFile } from '../context/index.ts';
import { broughtFiles } from './brought-files.ts';
import { downloadedStates, downloadedTips } from './downloaded-states.ts';
import { changedFiles, existingCopy, headOf, installedFolders } from './existing-copy.ts';
import { ALSO_BRINGS, wayToGitHub } from './way-to-github.ts';

interface Fetched {
  newest: () => Promise<string>;
  /** What waits for its review on staging, and is shown in the copies of those who prepare Actions there. */
  inReview: () => Promise<string | undefined>;
  /** The website's own branch, and where people reach it. */
  branch: string;
  address: string;
}

/**
 * Refuses to leave a copy that holds work of its own: it would be out of sight in a new one. What the repository holds,
 * too, is no such work; its newest version is only asked for where that decides.
 */
export async function refuseOwnWork(
  dir: string,
  { newest, inReview, branch, address }: Fetched,
  signal: AbortSignal,
): Promise<void> {
  const { revision = '', ...head } = await headOf(dir);
  if (await isInPart(dir))
    throw new Error(
      'Only a part of this copy’s files is checked out. Run “git sparse-checkout disable” in its folder, then update; nothing was changed.',
    );
  // What can't be examined may hold work as well.
  const found = await existingCopy(dir, revision, signal);
  if (!found || (found.localChanges && (await hasOwnFiles(dir, revision, { newest, inReview }))))
    throw new Error(
      'This copy has changes of its own. Publish or undo them, then update; nothing was changed.',
    );
  for (const tip of await ownTips(dir)) {
    const unpublished = await unpublishedFiles(dir, { tip, newest: await newest() });
    if (unpublished?.size === 0 || (await wasDownloaded(dir, tip))) continue;
    if (tip !== revision || head.branch !== branch)
      throw new Error(
        'This copy has commits of its own. Publish them, then update; nothing was changed.',
      );
    const way = await wayToGitHub(dir, { revision, branch, newest: await newest(), address });
    throw new Error(
      `This copy has commits of its own. Run “${way}” in its folder, then update; nothing was changed. ${ALSO_BRINGS}`,
    );
  }
}

/** The files that were left out look as if the person had removed them. */
async function isInPart(dir: string): Promise<boolean> {
  const settings = ['config', 'config.worktree'].map((name) =>
    readFile(join(dir, '.git', name), 'utf8').catch(() => ''),
  );
  return /^\s*sparsecheckout\s*=\s*true/im.test((await Promise.all(settings)).join('\n'));
}

async function hasOwnFiles(
  dir: string,
  revision: string,
  { newest, inReview }: Pick<Fetched, 'newest' | 'inReview'>,
): Promise<boolean> {
  const { files } = await listCommit(dir, await newest());
  const brought = await broughtFiles(dir, revision);
  let reviewed: typeof files | undefined;
  for (const [path, , , index] of await changedFiles(dir, await installedFolders(dir))) {
    const published = files.get(path);
    const former = brought.get(path);
    const local = await localFile(join(dir, path), published, former && [former.oid]);
    // Git's index may hold a third version.
    if (index === 3 || local === 'other') return true;
    if (sameFile(local, published) || (local && sameFile(local, former))) continue;
    reviewed ??= (await listCommit(dir, (await inReview()) ?? null)).files;
    if (!local || !sameFile(local, reviewed.get(path))) return true;
  }
  return false;
}

/** Whether it once was GitHub's, in a history that has been rewritten there since. */
async function wasDownloaded(dir: string, tip: string): Promise<boolean> {
  for (const state of await downloadedStates(dir))
    if ((await newestKnown(dir, state, (commit) => commit === tip).catch(() => null)) !== null)
      return true;
  return false;
}

/** What any branch, the stash or a detached HEAD holds beside the branches that were downloaded. */
async function ownTips(dir: string): Promise<string[]> {
  const git = await gitLibrary();
  const tipOf = (ref: string) => git.resolveRef({ fs, dir, ref }).catch(() => undefined);
  const known = await downloadedTips(dir);
  const branches = await git.listBranches({ fs, dir });
  const own = ['HEAD', 'refs/stash', ...branches.map((branch) => `refs/heads/${branch}`)];
  const tips = new Set(await Promise.all(own.map(tipOf)));
  return [...tips].filter((tip) => tip !== undefined && !known.has(tip)) as string[];
}

/**
 * What the newest version lacks of a commit and those before it. It may hold their changes without them: many are joined
 * into one on their way. Nothing where both have no history in common, and no commit is named from which they went on.
 */
export async function unpublishedFiles(
  dir: string,
  { tip, newest, since }: { tip: string; newest: string; since?: string | null },
): Promise<ReadonlySet<string> | undefined> {
  const git = await gitLibrary();
  const cache = {};
  // The history may reach no further back.
  const bases = await git
    .findMergeBase({ fs, dir, oids: [tip, newest], cache })
    .catch((): string[] => []);
  const [base = since] = bases;
  if (!base) return undefined;
  if (base === tip) return new Set();
  const [before, here, there] = await Promise.all(
    [base, tip, newest].map(async (commit) => (await listCommit(dir, commit)).files),
  );
  const paths = new Set([...(before?.keys() ?? []), ...(here?.keys() ?? [])]);
  for (const path of paths) {
    const own = here?.get(path);
    if (sameFile(own, before?.get(path)) || sameFile(own, there?.get(path))) paths.delete(path);
  }
  return paths;
}
