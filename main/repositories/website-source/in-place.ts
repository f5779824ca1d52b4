import fs from 'node:fs';
import { lstat } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { bringFiles, gitLibrary, listCommit } from '../context/index.ts';
import { broughtFiles } from './brought-files.ts';
import { headOf } from './existing-copy.ts';

/** The WordPress installation in which a folder lies, if there is one. */
export async function wordPressAround(path: string): Promise<string | undefined> {
  for (let folder = path; ; folder = dirname(folder)) {
    const entry = await lstat(join(folder, 'wp-load.php')).catch(() => undefined);
    if (entry?.isFile()) return folder;
    if (dirname(folder) === folder) return undefined;
  }
}

/** Brings a copy without work of its own to a version that was fetched. Cut off, it is simply done again. */
export async function updateInPlace(dir: string, branch: string, newest: string): Promise<void> {
  const git = await gitLibrary();
  const { revision = newest } = await headOf(dir);
  const { files } = await listCommit(dir, newest);
  const inTheWay = await bringFiles(dir, await broughtFiles(dir, revision), files);
  if (inTheWay.length)
    throw new Error(
      `This copy has files of its own where new ones come: ${inTheWay.slice(0, 3).join(', ')}. Move them away, then update.`,
    );
  const own = `refs/heads/${branch}`;
  await git.writeRef({ fs, dir, ref: own, value: newest, force: true });
  await git.writeRef({ fs, dir, ref: 'HEAD', value: own, symbolic: true, force: true });
}
