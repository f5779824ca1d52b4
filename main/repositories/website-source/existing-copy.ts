import fs from 'node:fs';
import { lstat, readdir, readlink, realpath } from 'node:fs/promises';
import { dirname, join, relative, resolve } from 'node:path';
import { hasCode } from '../../base/errors/index.ts';
import { standingAt } from '../../base/files/index.ts';
import { gitLibrary } from '../context/index.ts';
import { gitFiles } from '../git-formats/index.ts';
import { dependencyFolders, unfitFor } from './paths.ts';

const LINKED =
  'The existing website source contains a linked file or folder. Inspect it before another download; existing files were preserved.';

export const isInside = (root: string, path: string) => {
  const way = relative(root, path);
  return way === '' || (!way.startsWith('..') && resolve(root, way) === path);
};

/** The commit of the copy's HEAD, and its branch; none while it is detached. */
export async function headOf(dir: string): Promise<{ revision?: string; branch?: string }> {
  const git = await gitLibrary();
  const revision = await git.resolveRef({ fs, dir, ref: 'HEAD' }).catch(() => undefined);
  const branch = await git.currentBranch({ fs, dir }).catch(() => undefined);
  return { ...(revision && { revision }), ...(branch && { branch }) };
}

export const sourceHistory = (dir: string): Promise<'full' | 'latest-only'> =>
  lstat(join(dir, '.git/shallow')).then(
    () => 'latest-only' as const,
    (error) => (hasCode(error, 'ENOENT') ? 'full' : 'latest-only'),
  );

/** Folders of installed packages that the repository itself does not hold. */
export async function installedFolders(dir: string): Promise<(path: string) => boolean> {
  const git = await gitLibrary();
  const tracked = await git.listFiles({ fs, dir, ref: 'HEAD' }).catch(() => []);
  const own = new Set(tracked.flatMap(dependencyFolders));
  return (path) =>
    !path.startsWith('.git/') && dependencyFolders(path).some((folder) => !own.has(folder));
}

/** What a copy at this revision holds beside it; nothing when it is no such copy. */
export async function existingCopy(dir: string, revision: string, signal: AbortSignal) {
  // Through a link it could be any folder, which would be refused afterwards.
  if (!(await standingAt(dir))?.isDirectory()) return undefined;
  const hasGit = await standingAt(join(dir, '.git'));
  const isInstalled = hasGit ? await installedFolders(dir) : () => false;
  await refuseLinks(dir, isInstalled, signal);
  if (!hasGit || (await headOf(dir)).revision !== revision) return undefined;
  const changed = await changedFiles(dir, isInstalled);
  signal.throwIfAborted();
  return {
    localChanges: changed.length,
    missingFiles: changed.filter(([, head, work]) => head === 1 && work === 0).length,
    history: await sourceHistory(dir),
  };
}

/** The files that are not as HEAD holds them, here or in Git's index. */
export async function changedFiles(dir: string, isInstalled: (path: string) => boolean) {
  const git = await gitLibrary();
  const matrix = await git.statusMatrix({
    fs: gitFiles,
    dir,
    filter: (path) => !isInstalled(`${path}/x`) && !isInstalled(path),
    // Writing the index anew could undo what the person adds to it meanwhile.
    refresh: false,
  });
  return matrix.filter(([, head, work, index]) => !(head === 1 && work === 1 && index === 1));
}

async function refuseLinks(
  root: string,
  isInstalled: (path: string) => boolean,
  signal: AbortSignal,
  prefix = '',
) {
  for (const entry of await readdir(join(root, prefix), { withFileTypes: true })) {
    signal.throwIfAborted();
    const path = `${prefix}${entry.name}`;
    const full = join(root, path);
    if (entry.isDirectory()) {
      await refuseLinks(root, isInstalled, signal, `${path}/`);
      continue;
    }
    if (entry.isSymbolicLink()) {
      const target = await realpath(full).catch(async () =>
        resolve(dirname(full), await readlink(full)),
      );
      if (isInstalled(path) && isInside(root, target)) continue;
      throw unfitFor(LINKED, full);
    }
    const { nlink } = await lstat(full);
    if (!entry.isFile() || (nlink !== 1 && !isInstalled(path))) throw unfitFor(LINKED, full);
  }
}
