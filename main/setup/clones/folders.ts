import { chmod, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { isFinderFile, madeFolder, standingAt } from '../../base/files/index.ts';

const NEEDS_ATTENTION = 'The private website clone directory needs attention.';

/** Makes a folder of the app's own where it is missing. */
export async function demandPrivateFolder(path: string) {
  if ((await madeFolder(path)) !== 'private') throw new Error(NEEDS_ATTENTION);
}

/** The same for a folder that the agent's programs write into, with rights of their own. */
export async function demandDownloadFolder(path: string) {
  const reach = await madeFolder(path);
  if (!reach) throw new Error(NEEDS_ATTENTION);
  if (reach === 'open') await chmod(path, 0o700);
}

export interface StagedTree {
  files: { path: string; bytes: number; mode: number }[];
  directories: { path: string; mode: number }[];
  bytes: number;
  links: string[];
  /** What is neither a file, a folder nor a link. */
  other: number;
}

/** Everything in a download folder, in one order. A missing folder is empty. */
export async function stagedTree(root: string, signal: AbortSignal): Promise<StagedTree> {
  const tree: StagedTree = { files: [], directories: [], bytes: 0, links: [], other: 0 };
  const found = await standingAt(root);
  if (!found) return tree;
  if (!found.isDirectory()) throw new Error('The clone destination was replaced.');
  async function walk(folder: string) {
    signal.throwIfAborted();
    const entries = await readdir(join(root, folder), { withFileTypes: true });
    for (const entry of entries.sort((one, other) => (one.name < other.name ? -1 : 1))) {
      if (entry.isFile() && isFinderFile(entry.name)) continue;
      const path = folder ? `${folder}/${entry.name}` : entry.name;
      if (entry.isSymbolicLink()) {
        tree.links.push(path);
        continue;
      }
      // It may be gone again: the agent's programs work here.
      const stats = await standingAt(join(root, path));
      if (!stats) continue;
      const { mode, size: bytes } = stats;
      if (entry.isDirectory()) {
        tree.directories.push({ path, mode });
        await walk(path);
      } else if (entry.isFile()) {
        tree.files.push({ path, bytes, mode });
        tree.bytes += bytes;
      } else tree.other++;
    }
  }
  await walk('');
  return tree;
}
