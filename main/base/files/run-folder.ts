import { mkdtemp, readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { hasCode } from '../errors/index.ts';

/** Where this run of the app has looked for what others have left. */
const tidied = new Set<string>();

/** Makes a private folder for something that lasts no longer than the app. A killed app leaves its own to the next. */
export function runFolder(root: string, name: string): Promise<string> {
  const prefix = join(root, `${name}-`);
  if (!tidied.has(prefix)) {
    tidied.add(prefix);
    void removeAbandoned(root, name).catch(() => {});
  }
  return mkdtemp(`${prefix}${process.pid}-`);
}

async function removeAbandoned(root: string, name: string) {
  for (const entry of await readdir(root)) {
    const [start, pid] = /^(.+)-(\d+)-[^-]+$/.exec(entry)?.slice(1) ?? [];
    if (start === name && !isRunning(Number(pid)))
      await rm(join(root, entry), { recursive: true, force: true }).catch(() => {});
  }
}

function isRunning(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch (error) {
    return !hasCode(error, 'ESRCH');
  }
}
