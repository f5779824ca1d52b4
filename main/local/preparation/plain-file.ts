import { createHash } from 'node:crypto';
import { constants } from 'node:fs';
import { type FileHandle, lstat, open, realpath } from 'node:fs/promises';
import { hasCode } from '../../base/errors/index.ts';
import { LocalPreparationError } from '../app/index.ts';

const PIECE = 256 * 1024;

/** Opens a file for reading, never by a link, and without waiting for a pipe that stands in its place. */
export const openPlain = (path: string): Promise<FileHandle> =>
  open(path, constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK);

/** What an open file holds. A piece is gone when the next one is asked for. */
export async function* contentOf(file: FileHandle, signal: AbortSignal): AsyncGenerator<Buffer> {
  const buffer = Buffer.allocUnsafe(PIECE);
  for (let length = 1; length; ) {
    signal.throwIfAborted();
    ({ bytesRead: length } = await file.read(buffer));
    yield buffer.subarray(0, length);
  }
}

/** The digest of a file that has one name, no link on its way, and stays as it is while it is read. */
export async function preparedFileDigest(
  path: string,
  signal: AbortSignal,
): Promise<{ sha256: string; bytes: number }> {
  const found = await lstat(path);
  if (!found.isFile() || found.nlink !== 1 || (await realpath(path)) !== path)
    throw new LocalPreparationError('A prepared file is linked or replaced.');
  const file = await openPlain(path);
  try {
    const opened = await file.stat();
    if (opened.dev !== found.dev || opened.ino !== found.ino) throw changed();
    const hash = createHash('sha256');
    for await (const piece of contentOf(file, signal)) hash.update(piece);
    const now = await file.stat();
    const isSame =
      now.size === opened.size && now.mtimeMs === opened.mtimeMs && now.ctimeMs === opened.ctimeMs;
    if (!isSame) throw changed();
    return { sha256: hash.digest('hex'), bytes: now.size };
  } finally {
    await file.close();
  }
}

const changed = () => new LocalPreparationError('A prepared file changed.');

/** Whether such a file is there with this content. */
export async function isUnchanged(path: string, sha256: string, signal: AbortSignal) {
  try {
    return (await preparedFileDigest(path, signal)).sha256 === sha256;
  } catch (error) {
    if (error instanceof LocalPreparationError || hasCode(error, 'ENOENT')) return false;
    throw error;
  }
}
