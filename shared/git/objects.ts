import { createHash, randomUUID } from 'node:crypto';
import {
  closeSync,
  existsSync,
  mkdirSync,
  openSync,
  readFileSync,
  readSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';
import { constants, deflate, deflateSync, inflate, inflateSync } from 'node:zlib';
import { moveSync } from '../move.ts';

/** The largest stored form that both sides take: a file of 8,000,000 bytes with its header. */
export const MAX_STORED_BYTES = 8_001_000;

// Most objects are so small that handing one to another thread takes ten times as long as the work itself, on the
// disk as in memory. Callers with thousands of them let others have their turn in between.
const SMALL = 64 * 1024;
const inThread = { deflate: promisify(deflate), inflate: promisify(inflate) };

const fastest = { level: constants.Z_BEST_SPEED };
const packed = (data: Uint8Array) =>
  data.length > SMALL ? inThread.deflate(data, fastest) : deflateSync(data, fastest);

const limited = { maxOutputLength: MAX_STORED_BYTES };
const unpacked = (data: Uint8Array) =>
  data.length > SMALL ? inThread.inflate(data, limited) : inflateSync(data, limited);

export type ObjectType = 'blob' | 'tree' | 'commit';

/** An object as Git stores it, before compression. */
export const storedForm = (type: ObjectType, body: Uint8Array) =>
  Buffer.concat([Buffer.from(`${type} ${body.length}\0`), body]);

export const objectIdOf = (stored: Uint8Array) => createHash('sha1').update(stored).digest('hex');

/** The id that Git gives to a file's bytes. */
export const blobId = (data: Uint8Array) =>
  createHash('sha1').update(`blob ${data.length}\0`).update(data).digest('hex');

const objectPath = (id: string) => `objects/${id.slice(0, 2)}/${id.slice(2)}`;

/** An object in its stored form, or nothing when it does not lie in a readable file of its own. */
export async function readObject(gitFolder: string, id: string): Promise<Buffer | undefined> {
  const file = join(gitFolder, objectPath(id));
  // A download asks for thousands that are not there yet.
  if (!existsSync(file)) return undefined;
  try {
    return await unpacked(readFileSync(file));
  } catch {
    return undefined;
  }
}

// The first letter of an object comes out behind the compression's own tables, which take 300 bytes at most.
const BEGINNING = 512;

/** The length of an object's body, for which only its beginning is unpacked. */
export function bodyLength(gitFolder: string, id: string): number {
  const file = openSync(join(gitFolder, objectPath(id)), 'r');
  try {
    const start = Buffer.alloc(BEGINNING);
    const read = readSync(file, start);
    const finishFlush = constants.Z_SYNC_FLUSH;
    const header = inflateSync(start.subarray(0, read), { finishFlush }).toString('latin1');
    return Number(/^[a-z]+ (\d+)\0/.exec(header)?.[1]);
  } finally {
    closeSync(file);
  }
}

/** Keeps an object whose id is known to be right. */
export async function writeObject(
  gitFolder: string,
  id: string,
  stored: Uint8Array,
  options?: Pick<Placing, 'flush'>,
) {
  const content = await packed(stored);
  await placeFile(gitFolder, join(gitFolder, objectPath(id)), content, {
    mode: READ_ONLY,
    ...options,
  });
}

const READ_ONLY = 0o444;

interface Placing {
  mode?: number;
  /** Waits until the content is on the disk, so that not even a power cut leaves half of it under the name. */
  flush?: boolean;
}

/**
 * Puts a file in its place in one step, so that a process killed in the middle leaves no half of it. What such
 * a kill leaves behind lies in Git's own folder, where it counts as nobody's file.
 */
export async function placeFile(
  gitFolder: string,
  file: string,
  content: string | Uint8Array,
  { mode = 0o644, flush = false }: Placing = {},
) {
  const temporary = join(gitFolder, `incoming-${randomUUID()}`);
  const options = { flag: 'wx', mode, flush };
  if (flush) await writeFile(temporary, content, options);
  else writeFileSync(temporary, content, options);
  const folder = dirname(file);
  if (!existsSync(folder)) mkdirSync(folder, { recursive: true, mode: 0o700 });
  try {
    renameSync(temporary, file);
  } catch {
    // Windows replaces no file that is read-only, as half an object is that a power cut has left.
    if (mode === READ_ONLY) rmSync(file, { force: true });
    moveSync(temporary, file);
  }
}
