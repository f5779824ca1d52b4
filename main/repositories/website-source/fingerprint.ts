/*
 * Walks a source folder in a fixed order and feeds what it meets into one SHA-256 hash. The list
 * of files that Git tracks is read first, because it decides which links may stay. All steps share
 * that hash and one entry count, so the walk goes strictly one entry after another. Whatever can't
 * be verified ends the walk with an error instead of a partial result.
 */
import { createHash, type Hash } from 'node:crypto';
import fs, { constants } from 'node:fs';
import { lstat, open, readdir, readlink, realpath } from 'node:fs/promises';
import { dirname, isAbsolute, join, resolve } from 'node:path';
import { SafeToolError, SourceUnfit } from '../../base/errors/index.ts';
import { isFinderFile } from '../../base/files/index.ts';
import { gitLibrary, plainContextTree } from '../context/index.ts';
import { gitFiles, gitIndexFingerprint } from '../git-formats/index.ts';
import { isInside } from './existing-copy.ts';
import { dependencyFolders, unfitFor } from './paths.ts';

/**
 * Counts whatever the walk meets, folders, skipped Finder files and the contents of .git included;
 * entry 100,001 is refused.
 */
const MOST_ENTRIES = 100_000;
const INDEX = '/.git/index';

const LINKED = 'The source contains a link outside its installed dependencies or copied folder.';

/** Two copies of a source that say the same have the same one, whatever their times and places on the disk. */
export async function sourceFingerprint(root: string, signal: AbortSignal): Promise<string> {
  // A link anywhere on the way to the root makes both differ, not just one at its end.
  if ((await realpath(root)) !== resolve(root))
    throw new SafeToolError('Linked source folders cannot be rebound.');
  await plainContextTree(join(root, '.git')).catch(() => {
    throw unfitFor(LINKED, join(root, '.git'));
  });
  const git = await gitLibrary();
  // HEAD is asked beside the index, so that a dependency folder still counts as tracked when its
  // files were only taken out of the index. Without a readable HEAD the index decides alone.
  const listed = await Promise.all([
    git.listFiles({ fs: gitFiles, dir: root }),
    git.listFiles({ fs, dir: root, ref: 'HEAD' }).catch(() => []),
  ]);
  const tracked = new Set(listed.flat().flatMap(dependencyFolders));
  const hash = createHash('sha256');
  // Each call adds a complete JSON array, so neighbouring facts can't run into each other:
  // ["a","bc"] and ["ab","c"] stay apart.
  const add = (...facts: unknown[]) => hash.update(JSON.stringify(facts));
  let count = 0;

  async function walk(prefix: string) {
    const names = await readdir(join(root, prefix));
    // By code units, so that every system walks alike.
    for (const name of names.sort()) {
      signal.throwIfAborted();
      if (++count > MOST_ENTRIES)
        throw new SourceUnfit('This source copy is too large to verify safely.');
      const path = `${prefix}/${name}`;
      const full = join(root, path);
      if (name === '.git' && prefix)
        throw unfitFor(
          'Nested repositories must be reconciled before switching the source folder.',
          full,
        );
      // Doesn't follow links, so that a link is judged as such. The link branch has to stay ahead
      // of the index one: a linked .git/index is then refused by innerLink.
      const entry = await lstat(full);
      if (entry.isFile() && isFinderFile(name)) continue;
      // Only the executable bits count: 0o755 gives 0o111, while 0o644 and 0o600 both give 0.
      const bits = entry.mode & 0o111;
      if (entry.isSymbolicLink()) add(path, 'link', await innerLink(path, full));
      else if (path === INDEX) add(path, 'git-index', await gitIndexFingerprint(root));
      else if (entry.isDirectory()) {
        add(path, 'directory', bits, 0);
        await walk(path);
      } else if (entry.isFile() && entry.nlink === 1) {
        // The size goes ahead of the content and so marks where the content ends in the hash.
        add(path, 'file', bits, entry.size);
        await addContent(hash, full, entry);
      } else
        throw unfitFor(
          'The source copy contains linked or special files. Originals were preserved.',
          full,
        );
    }
  }

  async function innerLink(path: string, full: string): Promise<string> {
    const text = await readlink(full);
    const target = resolve(dirname(full), text);
    // For “/node_modules/.bin/tool” the folder is “node_modules”. One tracked file in there is
    // enough to make it part of the source, and its links are refused.
    const isInstalled =
      !path.startsWith('/.git/') &&
      dependencyFolders(path.slice(1)).some((folder) => !tracked.has(folder));
    // A link that leads nowhere has no real path; then the place its text names is judged.
    const real = await realpath(full).catch(() => target);
    if (!isInstalled || isAbsolute(text) || !isInside(root, target) || !isInside(root, real))
      throw unfitFor(LINKED, full);
    return text;
  }

  await walk('');
  signal.throwIfAborted();
  return hash.digest('hex');
}

async function addContent(hash: Hash, file: string, seen: fs.Stats) {
  const handle = await open(file, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0));
  const isSame = async (now: Promise<fs.Stats>, ...names: (keyof fs.Stats)[]) => {
    const state = await now;
    if (!names.every((name) => state[name] === seen[name]))
      throw new SafeToolError('Source changed during verification. Try again.');
  };
  try {
    // The path may have been given to another file since lstat; device and inode show that the
    // opened one is still the one that was examined.
    await isSame(handle.stat(), 'dev', 'ino');
    // The handle has to stay open after the stream ends, for the second look at its state and for
    // the close below.
    for await (const piece of handle.createReadStream({ autoClose: false })) hash.update(piece);
    await isSame(handle.stat(), 'size', 'mtimeMs', 'ctimeMs');
  } finally {
    await handle.close();
  }
}
