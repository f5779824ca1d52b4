import { randomUUID } from 'node:crypto';
import { link, mkdir, readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { z } from 'zod';
import { hasCode } from '../../base/errors/index.ts';

const record = z.object({ id: z.uuid() });

/**
 * This computer's own id, made once. Two callers that find none at the same time both end with the id
 * whose file was linked first; a damaged file is never replaced.
 */
export async function studyDevice(root: string): Promise<string> {
  await mkdir(root, { recursive: true, mode: 0o700 });
  const file = join(root, 'study-device.json');
  const known = await readId(file);
  if (known) return known;

  const id = randomUUID();
  const temporary = `${file}.${id}`;
  try {
    await writeFile(temporary, JSON.stringify({ id }), { flag: 'wx', mode: 0o600 });
    await link(temporary, file);
    return id;
  } catch (error) {
    const winner = hasCode(error, 'EEXIST') ? await readId(file) : undefined;
    if (winner) return winner;
    throw error;
  } finally {
    await rm(temporary, { force: true });
  }
}

async function readId(file: string): Promise<string | undefined> {
  try {
    return record.parse(JSON.parse(await readFile(file, 'utf8'))).id;
  } catch (error) {
    if (hasCode(error, 'ENOENT')) return undefined;
    throw new Error('The study desktop identity could not be read.');
  }
}
