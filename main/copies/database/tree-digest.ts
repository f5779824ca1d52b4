import { createHash, type Hash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { lstat, readdir, readlink } from 'node:fs/promises';
import { isAbsolute, join, posix } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { isFinderFile } from '../../base/files/index.ts';

const MOST_ENTRIES = 10_000;
const MOST_BYTES = 2 * 1024 ** 3;

export const refusal = () =>
  new Error(
    'The database verification tools could not be verified. Existing copies were preserved.',
  );

/** One digest of a whole program folder: of every name, link, right to execute, and byte. */
export async function copyRuntimeTreeHash(root: string): Promise<string> {
  const hash = createHash('sha256');
  const add = (...parts: string[]) => {
    for (const part of parts) hash.update(`${part}\0`);
  };
  let entries = 0;
  let bytes = 0;

  async function visit(path: string) {
    entries += 1;
    if (entries > MOST_ENTRIES) throw refusal();
    const place = join(root, path);
    const found = await lstat(place);
    if (found.isDirectory()) {
      add(path, 'D');
      for (const name of (await readdir(place)).sort()) await visit(posix.join(path, name));
    } else if (found.isSymbolicLink()) {
      const target = await readlink(place);
      const leads = posix.join(posix.dirname(path), target);
      if (isAbsolute(target) || leads === '..' || leads.startsWith('../')) throw refusal();
      add(path, 'L', target);
    } else if (found.isFile() && isFinderFile(path)) {
      // No part of the programs.
    } else if (found.isFile() && found.nlink === 1) {
      bytes += found.size;
      if (bytes > MOST_BYTES) throw refusal();
      add(path, 'F', String(found.mode & 0o111), await digestOf(place));
    } else throw refusal();
  }

  await visit('');
  return hash.digest('hex');
}

async function digestOf(file: string) {
  const hash: Hash = createHash('sha256');
  await pipeline(createReadStream(file), hash);
  return hash.digest('hex');
}
