import { randomUUID } from 'node:crypto';
import { rename, rm, writeFile } from 'node:fs/promises';
import { basename, dirname, extname, join } from 'node:path';

/**
 * Replaces a private file in one step: readers see the old content or the new, never a part, and no
 * other account can read it. After a failure the old file still stands.
 */
export async function writePrivateFile(file: string, content: string | Uint8Array) {
  const name = basename(file, extname(file));
  const temporary = join(dirname(file), `.${name}-${randomUUID()}.tmp`);
  try {
    await writeFile(temporary, content, { flag: 'wx', mode: 0o600 });
    await rename(temporary, file);
  } catch (error) {
    await rm(temporary, { force: true });
    throw error;
  }
}
