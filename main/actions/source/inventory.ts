import { createHash } from 'node:crypto';
import fs, { constants } from 'node:fs';
import { realpath } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import { setImmediate as breath } from 'node:timers/promises';
import { isSafeSourcePath } from '../../../shared/cloud/index.ts';
import { gitLibrary, walkFiles } from '../../repositories/context/index.ts';
import { gitFiles } from '../../repositories/git-formats/index.ts';
import { ownFiles } from './own-files.ts';
import { MOST_FILE_BYTES, type SourceFile } from './source-file.ts';

const MOST_ENTRIES = 20_000;
const MOST_TEXT_BYTES = 8_000_000;
const PIECE = 1024 * 1024;
/** So many files are read before anything else in the app gets its turn: a promise for each costs more than it. */
const AT_ONCE = 50;

const LINKED = 'Linked or replaced source files cannot be prepared.';
const CHANGED = 'Source changed during inventory. Try again.';

export interface Inventory {
  /** The text files that an Action may publish. */
  files: SourceFile[];
  /** The SHA-256 of every file, by its path. */
  fingerprints: Record<string, string>;
}

/** Reads everything in a working copy that is tracked or that no ignore rule names. */
export async function boundFiles(root: string, signal: AbortSignal): Promise<Inventory> {
  if ((await realpath(root).catch(() => undefined)) !== resolve(root))
    throw new Error('The bound source folder changed.');
  const files: SourceFile[] = [];
  const fingerprints: [string, string][] = [];
  let textBytes = 0;
  for (const [index, path] of (await presentFiles(root)).entries()) {
    if (index % AT_ONCE === 0) await breath();
    signal.throwIfAborted();
    const { digest, bytes } = await readUnchanged(root, path, signal);
    fingerprints.push([path, digest]);
    if (!bytes || !isSafeSourcePath(path)) continue;
    const content = bytes.toString();
    // The second stands where the bytes were no UTF-8.
    if (content.includes('\0') || content.includes('\ufffd')) continue;
    textBytes += bytes.length;
    if (textBytes > MOST_TEXT_BYTES)
      throw new Error('The text working copy exceeds the recovery snapshot limit.');
    files.push({ path, content });
  }
  return { files, fingerprints: Object.fromEntries(fingerprints) };
}

/** The digest of every such file however it stands, "other" for links and whatever else can't be published. */
export async function standingFiles(root: string): Promise<Map<string, string>> {
  const found = new Map<string, string>();
  const { signal } = new AbortController();
  for (const path of await presentFiles(root, Number.POSITIVE_INFINITY))
    found.set(
      path,
      await readUnchanged(root, path, signal).then(
        ({ digest }) => digest,
        () => 'other',
      ),
    );
  return found;
}

async function presentFiles(root: string, most = MOST_ENTRIES): Promise<string[]> {
  const tracked = await (await gitLibrary()).listFiles({ fs: gitFiles, dir: root });
  const entries = new Set(tracked);
  const present: string[] = [];
  for await (const path of walkFiles(root, await ownFiles(root, tracked))) {
    present.push(path);
    entries.add(path);
    if (entries.size > most) break;
  }
  if (entries.size > most)
    throw new Error('The bound repository exceeds the source inventory limit.');
  return present.sort();
}

/** The digest of a file that stands still meanwhile, and its bytes unless they are too many to publish. */
async function readUnchanged(root: string, path: string, signal: AbortSignal) {
  const file = join(root, path);
  const state = () => fs.lstatSync(file, { bigint: true, throwIfNoEntry: false });
  const before = state();
  if (!before?.isFile() || before.nlink !== 1n || !isInPlace(file)) throw new Error(LINKED);
  const handle = fs.openSync(file, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0));
  try {
    const opened = fs.fstatSync(handle, { bigint: true });
    if (opened.ino !== before.ino || opened.dev !== before.dev) throw new Error(CHANGED);
    const hash = createHash('sha256');
    let bytes: Buffer | undefined;
    if (before.size <= MOST_FILE_BYTES) {
      bytes = fs.readFileSync(handle);
      hash.update(bytes);
    } else
      for (const piece = Buffer.allocUnsafe(PIECE); ; await breath()) {
        signal.throwIfAborted();
        const length = fs.readSync(handle, piece);
        if (!length) break;
        hash.update(piece.subarray(0, length));
      }
    const after = state();
    if (
      after?.ino !== before.ino ||
      after.size !== before.size ||
      after.mtimeNs !== before.mtimeNs ||
      after.ctimeNs !== before.ctimeNs
    )
      throw new Error(CHANGED);
    return { digest: hash.digest('hex'), bytes };
  } finally {
    fs.closeSync(handle);
  }
}

/** Whether no folder on the way to the file is a link. */
const isInPlace = (file: string) => fs.realpathSync.native(dirname(file)) === dirname(file);
