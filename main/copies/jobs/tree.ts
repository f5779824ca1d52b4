import { createHash } from 'node:crypto';
import {
  chmodSync,
  closeSync,
  constants,
  fstatSync,
  openSync,
  readdirSync,
  readSync,
  rmdirSync,
  unlinkSync,
  writeFileSync,
} from 'node:fs';
import { chmod, copyFile, lstat, mkdir, open, readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { hasCode } from '../../base/errors/index.ts';
import { isFinderFile } from '../../base/files/index.ts';
import type { CopyBytes, CopyEntry } from './copy.ts';
import { plainDirectory, prefixes, safePath } from './paths.ts';

export const JOURNAL = '.job.json';
export const RECEIPT = '.trellane-copy-receipt.json';
/** What the engine keeps beside the copied files, at the top of a tree only. */
const isOwnFile = (name: string) =>
  [JOURNAL, RECEIPT].includes(name) || /^\.job-[0-9a-f-]{36}\.tmp$/.test(name);

const CHUNK = 1024 * 1024;
/** The system works on a few files at the same time, so asking for one after the other would only wait. */
const AT_ONCE = 4;

/** Writes a new private file into a folder that is there, never through one of its name. */
export async function writeAndHash(
  path: string,
  bytes: CopyBytes,
  signal?: AbortSignal,
  onBytes?: (length: number) => void,
): Promise<Omit<CopyEntry, 'path'>> {
  if (bytes instanceof Uint8Array) {
    signal?.throwIfAborted();
    writeFileSync(path, bytes, { flag: 'wx', mode: 0o600 });
    onBytes?.(bytes.length);
    await otherWork();
    return { bytes: bytes.length, sha256: createHash('sha256').update(bytes).digest('hex') };
  }
  const file = await open(path, 'wx', 0o600);
  try {
    const hash = createHash('sha256');
    let written = 0;
    for await (const chunk of bytes) {
      signal?.throwIfAborted();
      await file.writeFile(chunk);
      hash.update(chunk);
      written += chunk.length;
      onBytes?.(chunk.length);
    }
    return { bytes: written, sha256: hash.digest('hex') };
  } finally {
    await file.close();
  }
}

/**
 * Puts a file of another copy in its place, and answers whether it holds what it should. Copies must not share a fate, so
 * it is a clone of the disk's or a copy, and never a link.
 */
export async function copyFormerFile(
  root: string,
  entry: CopyEntry,
  place: string,
  signal?: AbortSignal,
): Promise<boolean> {
  const target = join(root, entry.path);
  const { COPYFILE_EXCL, COPYFILE_FICLONE } = constants;
  try {
    await copyFile(place, target, COPYFILE_EXCL | COPYFILE_FICLONE);
  } catch {
    return false;
  }
  try {
    await chmod(target, 0o600);
    await verifyContent(root, entry, signal);
    return true;
  } catch {
    signal?.throwIfAborted();
    await rm(target, { force: true });
    return false;
  }
}

/** Fails unless the file below `root` is still exactly the one that was copied. */
export async function verifyFile(root: string, entry: CopyEntry, signal?: AbortSignal) {
  const folders = prefixes(safePath(entry.path)).slice(0, -1);
  for (const folder of folders)
    if (!(await lstat(join(root, folder))).isDirectory())
      throw new Error(`Copied directory changed: ${entry.path}`);
  await verifyContent(root, entry, signal);
}

async function verifyContent(root: string, entry: CopyEntry, signal?: AbortSignal) {
  if (isFinderFile(entry.path)) return;
  const changed = () => new Error(`Copied file changed: ${entry.path}`);
  signal?.throwIfAborted();
  const hash = createHash('sha256');
  const file = openPlain(join(root, entry.path), changed);
  try {
    const found = fstatSync(file);
    if (!found.isFile() || found.nlink !== 1 || found.size !== entry.bytes) throw changed();
    const buffer = Buffer.allocUnsafe(Math.min(entry.bytes + 1, CHUNK));
    for (let bytesRead = buffer.length; bytesRead === buffer.length; ) {
      signal?.throwIfAborted();
      bytesRead = readSync(file, buffer);
      hash.update(buffer.subarray(0, bytesRead));
      await otherWork();
    }
  } finally {
    closeSync(file);
  }
  if (hash.digest('hex') !== entry.sha256) throw changed();
}

function openPlain(path: string, changed: () => Error): number {
  // Without waiting: a pipe in the file's place would never open.
  const { O_RDONLY, O_NOFOLLOW, O_NONBLOCK } = constants;
  try {
    return openSync(path, O_RDONLY | O_NOFOLLOW | O_NONBLOCK);
  } catch (error) {
    throw hasCode(error, 'ELOOP', 'ENXIO') ? changed() : error;
  }
}

/** In milliseconds; nobody notices a wait of this length. */
const AT_A_STRETCH = 5;
let resumedAt = 0;

/**
 * A copy has thousands of small files, each of which is read several times. Handing every step of it to another thread
 * takes this one longer than the step itself, so it is done here, and everything else has its turn in between.
 */
async function otherWork() {
  if (performance.now() - resumedAt < AT_A_STRETCH) return;
  await nextTurn();
  resumedAt = performance.now();
}

/** Fails unless a folder holds these files and folders, each unchanged, and nothing else. */
export async function verifyTree(
  root: string,
  entries: readonly CopyEntry[],
  directories: readonly string[] = [],
  signal?: AbortSignal,
  onFile?: () => void,
) {
  await plainDirectory(root);
  const files = new Set(entries.map(({ path }) => safePath(path)));
  const folders = new Set(entries.flatMap(({ path }) => prefixes(path).slice(0, -1)));
  for (const path of directories) {
    if (!safePath(path).startsWith('website/'))
      throw new Error('The directory inventory left its website.');
    for (const folder of prefixes(path)) folders.add(folder);
  }

  const found = new Set<string>();
  const waiting = [''];
  for (let folder = waiting.pop(); folder !== undefined; folder = waiting.pop()) {
    signal?.throwIfAborted();
    for (const entry of await readdir(join(root, folder), { withFileTypes: true })) {
      const path = folder ? `${folder}/${entry.name}` : entry.name;
      if (entry.isSymbolicLink()) throw new Error('The copied tree contains a linked entry.');
      if (entry.isDirectory()) {
        if (!folders.has(path))
          throw new Error('The copied tree contains an unexpected directory.');
        found.add(path);
        waiting.push(path);
      } else {
        const isKnown = files.has(path) || isFinderFile(path) || (!folder && isOwnFile(path));
        if (!entry.isFile() || !isKnown)
          throw new Error('The copied tree contains an unexpected entry.');
      }
    }
  }
  const missing = directories.find((path) => !found.has(path));
  if (missing) throw new Error(`Copied directory changed: ${missing}`);
  await forAll(entries, async (entry) => {
    await verifyContent(root, entry, signal);
    onFile?.();
  });
}

/** Copies a folder that holds only files and folders to a place where nothing stands yet. */
export async function copyTree(
  from: string,
  to: string,
  signal?: AbortSignal,
  onFile?: () => void,
) {
  await mkdir(to, { mode: 0o700 });
  const entries = await readdir(from, { withFileTypes: true });
  const isFolder = entries.map((entry) => entry.isDirectory());
  await forAll(
    entries.filter((_, index) => !isFolder[index]),
    async ({ name }) => {
      signal?.throwIfAborted();
      await copyFile(join(from, name), join(to, name), constants.COPYFILE_EXCL);
      onFile?.();
    },
  );
  for (const { name } of entries.filter((_, index) => isFolder[index]))
    await copyTree(join(from, name), join(to, name), signal, onFile);
}

/** Closes files against changes. */
export async function closeFiles(paths: readonly string[]) {
  for (const path of paths) {
    chmodSync(path, 0o400);
    await otherWork();
  }
}

/** Removes a folder of files that nobody has closed. */
export async function removeTree(folder: string) {
  for (const entry of readdirSync(folder, { withFileTypes: true })) {
    const path = join(folder, entry.name);
    if (entry.isDirectory()) await removeTree(path);
    else unlinkSync(path);
    await otherWork();
  }
  rmdirSync(folder);
}

/** Works on a few at a time. Answers in their order, and fails with the first failure in that order. */
export async function forAll<Item, Result>(
  items: readonly Item[],
  work: (item: Item) => Promise<Result>,
): Promise<Result[]> {
  const results: Result[] = [];
  const failures = new Map<number, unknown>();
  const waiting = items.entries();
  async function lane() {
    for (const [index, item] of waiting) {
      if (failures.size) return;
      try {
        results[index] = await work(item);
      } catch (error) {
        failures.set(index, error);
      }
    }
  }
  await Promise.all(Array.from({ length: AT_ONCE }, lane));
  if (failures.size) throw failures.get(Math.min(...failures.keys()));
  return results;
}
