import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { hashOf } from '../../../shared/hash.ts';
import { unsavedIn } from '../../repositories/context/index.ts';
import { brightfenProfile } from '../runtime-content/index.ts';

/**
 * A person's memory and skills of their own lie on their computer, for the agents of all their websites. Answers the full
 * paths of what has changed there since it was called.
 */
export async function watchPersonalFiles(
  root: string,
  person: { userId: string; orgId: string },
): Promise<() => Promise<string[]>> {
  const folder = join(brightfenProfile(root, person), 'user');
  const before = await digestsIn(folder);
  return async () =>
    [...(await digestsIn(folder))]
      .filter(([path, digest]) => before.get(path) !== digest)
      .map(([path]) => path);
}

async function digestsIn(folder: string): Promise<Map<string, string>> {
  const memory = join(folder, 'system-memory.md');
  const skills = join(folder, 'skills');
  const text = await readFile(memory, 'utf8').catch(() => '');
  // What came from the workspace's library while the agent worked is not its own.
  const { changes } = await unsavedIn(skills).catch(() => ({ changes: [] }));
  return new Map([
    [memory, hashOf(text)],
    ...changes.map(({ path, oid }) => [join(skills, path), String(oid)] as const),
  ]);
}
