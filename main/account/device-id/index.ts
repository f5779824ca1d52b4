import { randomUUID } from 'node:crypto';
import { mkdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { z } from 'zod';
import { parsedJson } from '../../../shared/parsed.ts';
import { hasCode } from '../../base/errors/index.ts';
import { atomicFile, keyedQueue } from '../../base/files/index.ts';

const record = z.object({ id: z.uuid() });
/** Schedules are bound to the id, so it is kept twice: whichever file is damaged comes back from the other. */
const FILES = ['study-device.json', 'study-device-copy.json'];
const inOrder = keyedQueue();

/** This computer's own id, made once. */
export const studyDevice = (root: string): Promise<string> =>
  inOrder(root, async () => {
    await mkdir(root, { recursive: true, mode: 0o700 });
    const files = FILES.map((name) => join(root, name));
    const found = await Promise.all(files.map(readId));
    const known = found.find((id) => id !== undefined && id !== UNREADABLE);
    if (!known && found.includes(UNREADABLE))
      throw new Error(`The identity of this computer could not be read. It lies in ${root}.`);
    const id = known ?? randomUUID();
    for (const [place, file] of files.entries()) {
      if (found[place] === id || found[place] === UNREADABLE) continue;
      const saved = atomicFile(file, JSON.stringify({ id }));
      // Without its second copy it still serves.
      await (known ? saved.catch(() => {}) : saved);
    }
    return id;
  });

/** Another program may hold the file, or its permissions are wrong: what it says still counts. */
const UNREADABLE = Symbol('unreadable');

/** Nothing where there is no id, or none any more. */
async function readId(file: string): Promise<string | typeof UNREADABLE | undefined> {
  try {
    return record.safeParse(parsedJson(await readFile(file, 'utf8'))).data?.id;
  } catch (error) {
    return hasCode(error, 'ENOENT') ? undefined : UNREADABLE;
  }
}
