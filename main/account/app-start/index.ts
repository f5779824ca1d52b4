import { randomUUID } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { z } from 'zod';
import { parsedJson } from '../../../shared/parsed.ts';
import { atomicRewrite, numberOnDisk } from '../../base/files/index.ts';

/** One run of the app, from its start to its end. */
export interface AppStart {
  id: string;
  /** Of the one before it, which has ended. Unknown where this profile was copied: that one may run elsewhere. */
  formerId?: string;
}

const lastStart = z.object({ id: z.uuid(), folder: z.string() });

/** Answers the same start as long as the app runs. Only one app at a time may run in the profile's folder. */
export function createAppStart(profile: string): () => Promise<AppStart> {
  let start: Promise<AppStart> | undefined;
  return () => {
    start ??= begin(profile);
    return start;
  };
}

async function begin(profile: string): Promise<AppStart> {
  const id = randomUUID();
  const file = join(profile, 'last-start.json');
  try {
    const folder = numberOnDisk(profile);
    const last = lastStart.safeParse(parsedJson(await readFile(file, 'utf8').catch(() => ''))).data;
    await atomicRewrite(file, JSON.stringify({ id, folder }));
    return { id, ...(last?.folder === folder && { formerId: last.id }) };
  } catch {
    // What the one before has left then ends when nothing is heard of it any more.
    return { id };
  }
}
