import { createHash } from 'node:crypto';
import { constants } from 'node:fs';
import { lstat, open, realpath } from 'node:fs/promises';
import { LocalPreparationError } from '../local-app/index.ts';

/** The digest of a file that has one name, no link on its way, and stays as it is while it is read. */
export async function preparedFileDigest(
  path: string,
  signal: AbortSignal,
): Promise<{ sha256: string; bytes: number }> {
  const found = await lstat(path);
  if (!found.isFile() || found.nlink !== 1 || (await realpath(path)) !== path)
    throw new LocalPreparationError('A prepared file is linked or replaced.');
  // Without waiting: a pipe in the file's place would never open.
  const { O_RDONLY, O_NOFOLLOW, O_NONBLOCK } = constants;
  const file = await open(path, O_RDONLY | O_NOFOLLOW | O_NONBLOCK);
  try {
    const opened = await file.stat();
    if (opened.dev !== found.dev || opened.ino !== found.ino) throw changed();
    const hash = createHash('sha256');
    for await (const piece of file.createReadStream({ autoClose: false, signal }))
      hash.update(piece);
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
