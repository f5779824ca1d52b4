import { randomUUID } from 'node:crypto';
import { readdir, rm, stat, writeFile } from 'node:fs/promises';
import { uptime } from 'node:os';
import { join } from 'node:path';
import { hasCode } from '../../base/errors/index.ts';

/** The locks of copies that run in this process. */
const held = new Set<string>();

/**
 * Makes this the only copy of its job on this computer; answers what ends that. Each one places its own lock
 * before it looks at the others, so of two that start together at least one sees the other.
 */
export async function lockJob(root: string, jobId: string): Promise<() => Promise<void>> {
  const prefix = `.copy-lock-${jobId}-`;
  const own = `${prefix}${process.pid}-${randomUUID()}`;
  const unlock = async () => {
    await rm(join(root, own), { force: true });
    held.delete(own);
  };
  held.add(own);
  try {
    await writeFile(join(root, own), '', { flag: 'wx', mode: 0o600 });
    const others = (await readdir(root)).filter((name) => name.startsWith(prefix) && name !== own);
    for (const name of others) {
      await refuseWhileHeld(join(root, name), name, name.slice(prefix.length));
      await rm(join(root, name), { force: true });
    }
  } catch (error) {
    await unlock();
    throw error;
  }
  return unlock;
}

async function refuseWhileHeld(file: string, name: string, owner: string) {
  const [digits = ''] = owner.split('-', 1);
  if (!/^[1-9]\d*$/.test(digits)) throw new Error('The copy job lock needs attention.');
  const pid = Number(digits);
  if (held.has(name)) throw new Error('Another process is already copying this job.');
  // A killed copy leaves its lock, and its number may be ours by now, or after a restart anybody's.
  if (pid === process.pid || (await isFromBeforeTheStart(file))) return;
  try {
    process.kill(pid, 0);
  } catch (error) {
    if (hasCode(error, 'ESRCH')) return;
    throw new Error('Another process may still own this copy job.');
  }
  throw new Error('Another process is already copying this job.');
}

async function isFromBeforeTheStart(file: string) {
  const startedAt = Date.now() - uptime() * 1000;
  return (await stat(file)).mtimeMs < startedAt;
}
