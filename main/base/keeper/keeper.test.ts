import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startKeeper } from './index.ts';

const isRunning = (pid: number) => {
  try {
    process.kill(pid, 0);
    // A process that nobody has asked about yet still has its number.
    return !/State:\s+Z/.test(readFileSync(`/proc/${pid}/status`, 'utf8'));
  } catch {
    return false;
  }
};

test('ends what it keeps with all that this has started, and leaves no folder', async () => {
  const keeper = await startKeeper('/tmp/trellane-keeper-');
  const script = 'sleep 600 & echo $! > child; trap "" TERM; echo $$ > parent; sleep 600';
  const program = keeper.start(['/bin/sh', '-c', script], { PATH: '/usr/bin:/bin' });
  const pid = async (name: string) => {
    const file = join(keeper.folder, name);
    await expect.poll(() => existsSync(file) && readFileSync(file, 'utf8')).toMatch(/\d\n/);
    return Number(readFileSync(file, 'utf8'));
  };
  const pids = [await pid('child'), await pid('parent')];
  expect(program.running()).toBe(true);
  await keeper.end();
  expect(pids.map(isRunning)).toEqual([false, false]);
  expect(await program.ended).toBe(null);
  expect(existsSync(keeper.folder)).toBe(false);
});
