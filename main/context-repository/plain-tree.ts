import { lstatSync, type Stats } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { standingAt } from '../files/index.ts';

const linked = () =>
  new Error('A linked context path needs attention; local files were preserved.');

/**
 * Makes sure that everything below a path belongs to it alone. A link could lead a download or an upload
 * to any other file of the person, so it is refused and never repaired. A missing path is fine.
 */
export async function plainContextTree(path: string): Promise<void> {
  const entry = await standingAt(path);
  if (!entry) return;
  if (!entry.isDirectory()) throw linked();
  const folders: string[] = [];
  for (const child of await readdir(path, { withFileTypes: true })) {
    const childPath = join(path, child.name);
    if (child.isDirectory()) folders.push(childPath);
    // A copy's history has thousands of files, and a promise for each would take most of a sync's time.
    else if (!isPlain(lstatSync(childPath, { throwIfNoEntry: false }))) throw linked();
  }
  await Promise.all(folders.map(plainContextTree));
}

// A file that has gone meanwhile does no harm.
const isPlain = (entry: Stats | undefined) => !entry || (entry.isFile() && entry.nlink === 1);

/** The state of a regular file that nothing else links to. */
export async function plainFile(path: string) {
  const entry = await standingAt(path);
  if (!isPlain(entry)) throw linked();
  return entry;
}
