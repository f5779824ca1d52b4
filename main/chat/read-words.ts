import { mkdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { z } from 'zod';
import { hashOf } from '../../shared/hash.ts';
import { parsedJson } from '../../shared/parsed.ts';
import { atomicFile, exclusiveQueue } from '../base/files/index.ts';

/** Of what lies further back people may be asked once more. */
const MOST_TEXTS = 5000;

export type ReadWords = ReturnType<typeof createReadWords>;

/** What others wrote that people have read for their AI on this computer, also before the app was started anew. */
export function createReadWords(personalFolder: (userId: string) => string) {
  const inOrder = exclusiveQueue();
  const fileOf = (userId: string) => join(personalFolder(userId), 'read-words.json');

  async function read(userId: string): Promise<string[]> {
    const text = await readFile(fileOf(userId), 'utf8').catch(() => '');
    return z.array(z.string()).safeParse(parsedJson(text)).data ?? [];
  }

  return {
    async unread(userId: string, words: readonly string[]): Promise<string[]> {
      const known = new Set(words.length ? await read(userId) : []);
      return words.filter((text) => !known.has(hashOf(text)));
    },
    remember: (userId: string, words: readonly string[]): Promise<void> =>
      inOrder(async () => {
        const all = new Set([...(await read(userId)), ...words.map(hashOf)]);
        await mkdir(personalFolder(userId), { recursive: true, mode: 0o700 });
        await atomicFile(fileOf(userId), JSON.stringify([...all].slice(-MOST_TEXTS)));
      }),
  };
}
