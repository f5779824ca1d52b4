import fs from 'node:fs';
import { join } from 'node:path';
import { gitLibrary, listCommit, localFile, newestKnown, sameFile } from '../context/index.ts';
import { broughtFiles } from './brought-files.ts';
import { downloadedStates } from './downloaded-states.ts';
import { changedFiles, existingCopy, headOf, installedFolders } from './existing-copy.ts';

interface Fetched {
  newest: () => Promise<string>;
  /** What waits for its review on staging, and is shown in the copies of those who prepare Actions there. */
  inReview: () => Promise<string | undefined>;
}

/**
 * Refuses to leave a copy that holds work of its own: it would be out of sight in a new one. What the repository holds,
 * too, is no such work; its newest version is only asked for where that decides.
 */
export async function refuseOwnWork(
  dir: string,
  { newest, inReview }: Fetched,
  signal: AbortSignal,
): Promise<void> {
  const { revision = '' } = await headOf(dir);
  // What can't be examined may hold work as well.
  const found = await existingCopy(dir, revision, signal);
  if (!found || (found.localChanges && (await hasOwnFiles(dir, revision, { newest, inReview }))))
    throw new Error(
      'This copy has changes of its own. Publish or undo them, then update; nothing was changed.',
    );
  const tips = await ownTips(dir);
  for (const tip of tips)
    if (!(await isPublished(dir, tip, await newest())) && !(await wasDownloaded(dir, tip)))
      throw new Error(
        'This copy has commits of its own. Publish them, then update; nothing was changed.',
      );
}

async function hasOwnFiles(
  dir: string,
  revision: string,
  { newest, inReview }: Fetched,
): Promise<boolean> {
  const { files } = await listCommit(dir, await newest());
  const brought = await broughtFiles(dir, revision);
  let reviewed: typeof files | undefined;
  for (const [path, , , index] of await changedFiles(dir, await installedFolders(dir))) {
    const published = files.get(path);
    const local = await localFile(join(dir, path), published);
    // Git's index may hold a third version.
    if (index === 3 || local === 'other') return true;
    if (sameFile(local, published) || (local && sameFile(local, brought.get(path)))) continue;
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
  const downloaded = await git.listBranches({ fs, dir, remote: 'origin' });
  const known = new Set(
    await Promise.all(downloaded.map((branch) => tipOf(`refs/remotes/origin/${branch}`))),
  );
  const branches = await git.listBranches({ fs, dir });
  const own = ['HEAD', 'refs/stash', ...branches.map((branch) => `refs/heads/${branch}`)];
  const tips = new Set(await Promise.all(own.map(tipOf)));
  return [...tips].filter((tip) => tip !== undefined && !known.has(tip)) as string[];
}

/** Whether the newest version came from a commit, or holds what it has changed: many are joined into one on their way. */
async function isPublished(dir: string, tip: string, newest: string): Promise<boolean> {
  const git = await gitLibrary();
  const cache = {};
  // The history may reach no further back.
  const bases = await git
    .findMergeBase({ fs, dir, oids: [tip, newest], cache })
    .catch((): string[] => []);
  const [base] = bases;
  if (!base) return false;
  if (base === tip) return true;
  const [before, here, there] = await Promise.all(
    [base, tip, newest].map(async (commit) => (await listCommit(dir, commit)).files),
  );
  const paths = new Set([...(before?.keys() ?? []), ...(here?.keys() ?? [])]);
  return [...paths].every(
    (path) =>
      sameFile(here?.get(path), before?.get(path)) || sameFile(here?.get(path), there?.get(path)),
  );
}
