import { lstatSync } from 'node:fs';
import { lstat, readdir } from 'node:fs/promises';
import { join } from 'node:path';

const linked = () =>
  new Error('A linked context path needs attention; local files were preserved.');

/**
 * Makes sure that everything below a path belongs to it alone. A link could lead a download or an upload
 * to any other file of the person, so it is refused and never repaired. A missing path is fine.
 */
export async function plainContextTree(path: string): Promise<void> {
  const entry = await lstat(path).catch(missing);
  if (!entry) return;
  if (!entry.isDirectory()) throw linked();
  const entries = await readdir(path, { withFileTypes: true });
  await Promise.all(
    entries.map(async (child) => {
      const childPath = join(path, child.name);
      if (child.isDirectory()) return plainContextTree(childPath);
      if (!child.isFile()) throw linked();
      // A copy's history has thousands of files, and a promise for each would take most of a sync's time.
      const state = lstatSync(childPath, { throwIfNoEntry: false });
      if (state && (!state.isFile() || state.nlink !== 1)) throw linked();
    }),
  );
}

/** The state of a regular file that nothing else links to. */
export async function plainFile(path: string) {
  const entry = await lstat(path).catch(missing);
  if (entry && (!entry.isFile() || entry.nlink !== 1)) throw linked();
  return entry;
}

function missing(error: unknown): undefined {
  if (error instanceof Error && 'code' in error && error.code === 'ENOENT') return undefined;
  throw error;
}
