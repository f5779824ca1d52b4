import { readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { standingAt } from '../../base/files/index.ts';

const foldersOf = async (task: string) =>
  (await readdir(task).catch(() => [])).map((attempt) => join(task, attempt, 'source'));

const personIn = (attemptFolder: string) => join(attemptFolder, '.person');

/** Several people may use this computer, and nobody goes on with another one's work. */
export const noteWhose = (attemptFolder: string, userId: string) =>
  writeFile(personIn(attemptFolder), userId);

/** The source as the person's last attempt of the same Action had to leave it, if there was one. */
export async function unfinishedSource(
  attemptFolder: string,
  userId: string,
): Promise<string | undefined> {
  let [newest, since] = [undefined as string | undefined, 0];
  for (const folder of await foldersOf(dirname(attemptFolder))) {
    const { mtimeMs: at = 0 } = (await standingAt(folder)) ?? {};
    const person = await readFile(personIn(dirname(folder)), 'utf8').catch(() => undefined);
    if (person === userId && at > since) [newest, since] = [folder, at];
  }
  return newest;
}

/** The cloud has what was made of it. */
export async function forgetUnfinished(root: string, task: string) {
  for (const folder of await foldersOf(join(root, 'task-reviews', task)))
    await rm(folder, { recursive: true, force: true });
}
