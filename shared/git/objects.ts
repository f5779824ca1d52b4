import { createHash, randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';
import { constants, deflate, deflateSync, inflate, inflateSync } from 'node:zlib';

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

/** Keeps an object whose id is known to be right. */
export async function writeObject(gitFolder: string, id: string, stored: Uint8Array) {
  const content = await packed(stored);
  await placeFile(gitFolder, join(gitFolder, objectPath(id)), content, 0o444);
}

/**
 * Puts a file in its place in one step, so that a process killed in the middle leaves no half of it. What such
 * a kill leaves behind lies in Git's own folder, where it counts as nobody's file.
 */
export async function placeFile(
  gitFolder: string,
  file: string,
  content: string | Uint8Array,
  mode = 0o644,
) {
  const temporary = join(gitFolder, `incoming-${randomUUID()}`);
  writeFileSync(temporary, content, { flag: 'wx', mode });
  try {
    renameSync(temporary, file);
  } catch {
    mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
    renameSync(temporary, file);
  }
}
