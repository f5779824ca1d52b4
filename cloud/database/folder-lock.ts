import { existsSync, mkdirSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { Unusable } from './unopened.ts';

/**
 * Keeps a second process away from a data folder, in which both would lose data without a word.
 * Answers how to give the folder free again.
 */
export function lockFolder(folder: string): () => void {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const file = join(folder, 'running');
  const place = realpathSync(folder);
  if (existsSync(file)) {
    const [, holder, start, held] = /^(\d+) (\d*) ?(.*)$/s.exec(readFileSync(file, 'utf8')) ?? [];
    // In a copy of the folder, the file speaks of the original.
    if ((!held || held === place) && runs(Number(holder), start))
      throw new Unusable(`its folder is in use by process ${holder}`, 'end that process first');
    rmSync(file);
  }
  const { start = '' } = stateOf(process.pid);
  writeFileSync(file, `${process.pid} ${start} ${place}`, { flag: 'wx' });
  return () => rmSync(file, { force: true });
}

function runs(id: number, knownStart: string | undefined): boolean {
  // After a power cut the file may be empty.
  if (!id) return false;
  try {
    process.kill(id, 0);
  } catch (error) {
    // Somebody else's process may be asked nothing, but is there.
    if ((error as NodeJS.ErrnoException).code !== 'EPERM') return false;
  }
  const { state, start } = stateOf(id);
  // A killed process stays listed until its parent asks for it, and after a restart of the machine or the
  // container another one has its number.
  return state !== 'Z' && (!knownStart || knownStart === start);
}

/** What Linux tells of a process; other systems tell nothing here. */
function stateOf(id: number): { state?: string; start?: string } {
  const file = `/proc/${id}/stat`;
  if (!existsSync(file)) return {};
  // The program's name before it may hold blanks and brackets.
  const fields = readFileSync(file, 'utf8')
    .replace(/^.*\) /s, '')
    .split(' ');
  return { state: fields[0], start: fields[19] };
}
