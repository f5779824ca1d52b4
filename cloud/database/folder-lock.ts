import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

/**
 * Keeps a second process away from a data folder, in which both would lose data without a word.
 * Answers how to give the folder free again.
 */
export function lockFolder(folder: string): () => void {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const file = join(folder, 'running');
  if (existsSync(file)) {
    const holder = Number(readFileSync(file, 'utf8'));
    if (runs(holder))
      throw new Error(`The data folder ${folder} is in use by process ${holder}. End it first.`);
    rmSync(file);
  }
  writeFileSync(file, String(process.pid), { flag: 'wx' });
  return () => rmSync(file, { force: true });
}

function runs(id: number): boolean {
  try {
    process.kill(id, 0);
  } catch (error) {
    // Somebody else's process may be asked nothing, but is there.
    return (error as NodeJS.ErrnoException).code === 'EPERM';
  }
  // A killed process stays listed until its parent asks for it.
  const state = `/proc/${id}/stat`;
  return !existsSync(state) || !/\) Z /.test(readFileSync(state, 'utf8'));
}
