import type { Stats } from 'node:fs';
import { lstat, mkdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { RuntimeFile } from '../../../content/index.ts';
import { hashOf } from '../../../shared/hash.ts';
import { hasCode } from '../../base/errors/index.ts';

export interface ProfileIdentity {
  userId: string;
  orgId: string;
}

const MEMORY =
  '# Personal system memory\n\nPreferences and personal context explicitly saved by this user.\n';

/** Whether a folder's whole path is one of Windows. */
export const isOnWindows = (folder: string) => /^(?:[A-Za-z]:|\\\\)/.test(folder);

/** Much of what agents read with on Windows opens no path of 260 letters, and two whole digests would fill one. */
const folderName = (base: string, digest: string) =>
  isOnWindows(base) ? digest.slice(0, 16) : digest;

/** The folder of one person in one workspace, from which the AI tools read the runtime content. */
export function brightfenProfile(base: string, { userId, orgId }: ProfileIdentity): string {
  const key = folderName(base, hashOf(JSON.stringify([userId, orgId])));
  return join(base, 'profiles', key, '.brightfen');
}

/** Where the generation of this name lies in a profile. */
export const generationIn = (profile: string, identity: string) =>
  join(profile, 'cores', folderName(profile, identity));

/** The name of the generation that holds exactly these files, in this order. */
export const identityOf = (files: readonly RuntimeFile[]) => hashOf(JSON.stringify(files));

/** Makes the folders around the cores and seeds the person's memory file, which is never written again. */
export async function makeProfile(base: string, root: string, memoryIsLinked: string) {
  await mkdir(base, { recursive: true, mode: 0o700 });
  const user = join(root, 'user');
  for (const folder of [
    base,
    join(base, 'profiles'),
    join(root, '..'),
    root,
    join(root, 'cores'),
    user,
    join(user, 'skills'),
  ])
    await makeProfileFolder(folder);

  const memory = memoryIn(root);
  try {
    await writeFile(memory, MEMORY, { flag: 'wx', mode: 0o600 });
  } catch (error) {
    if (!hasCode(error, 'EEXIST')) throw error;
    if (!isPlainFile(await lstat(memory))) throw new Error(memoryIsLinked);
  }
}

const memoryIn = (profile: string) => join(profile, 'user/system-memory.md');

export interface PersonalMemory {
  file: string;
  text: string;
}

/** What the person has asked to be remembered, without the lines that the file began with; nothing where that is all. */
export async function personalMemory(
  base: string,
  identity: ProfileIdentity,
): Promise<PersonalMemory | undefined> {
  const file = memoryIn(brightfenProfile(base, identity));
  // Through a link, agents would be told of any file of the computer.
  const isPlain = await lstat(file).then(isPlainFile, () => false);
  const whole = isPlain ? await readFile(file, 'utf8').catch(() => '') : '';
  const text = whole.replaceAll('\r\n', '\n').replace(MEMORY.trimEnd(), '').trim();
  return text ? { file, text } : undefined;
}

/** Makes sure that a real folder stands at the path. A folder that is there keeps its mode. */
export async function makeProfileFolder(folder: string) {
  await mkdir(folder, { mode: 0o700 }).catch((error) => {
    if (!hasCode(error, 'EEXIST')) throw error;
  });
  if (!(await lstat(folder)).isDirectory())
    throw new Error('Brightfen profile contains a linked directory.');
}

/** Whether a regular file was found that no other name on the disk leads to. */
export const isPlainFile = (found: Stats) => found.isFile() && found.nlink === 1;

/** Every folder that the files lie in, parents before their children. */
export function foldersOf(files: readonly RuntimeFile[]): Set<string> {
  const folders = new Set<string>();
  for (const { path } of files) {
    const steps = path.split('/');
    for (let depth = 1; depth < steps.length; depth++) folders.add(steps.slice(0, depth).join('/'));
  }
  return folders;
}

/** Works on all items at once. It ends when all have ended, and fails with the first one's failure in
 * their order, so that nothing is still at work in a folder that is then moved away. */
export async function together<Item>(
  items: Iterable<Item>,
  work: (item: Item) => Promise<unknown>,
) {
  for (const result of await Promise.allSettled([...items].map(work)))
    if (result.status === 'rejected') throw result.reason;
}
