import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

/**
 * Keeps a second process away from a data folder, in which both would lose data without a word.
 * Answers how to give the folder free again.
 */
export function lockFolder(folder: string): () => void {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const file = join(folder, 'running');
  const holder = runningHolder(file);
  if (holder)
    throw new Error(`The data folder ${folder} is in use by process ${holder}. End it first.`);
  rmSync(file, { force: true });
  writeFileSync(file, String(process.pid), { flag: 'wx' });
  return () => rmSync(file, { force: true });
}

function runningHolder(file: string): number | undefined {
  try {
    const holder = Number(readFileSync(file, 'utf8'));
    if (!(holder > 0)) return undefined;
    process.kill(holder, 0);
    return holder;
  } catch (error) {
    // The process is there, but belongs to somebody else.
    if ((error as NodeJS.ErrnoException).code === 'EPERM')
      return Number(readFileSync(file, 'utf8'));
    return undefined;
  }
}
