import { spawnSync } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { runFolder } from './run-folder.ts';

test('what a killed app has left goes, and what others use stays', async () => {
  const root = mkdtempSync(join(tmpdir(), 'runs-'));
  const { pid: killed } = spawnSync(process.execPath, ['-e', '']);
  const left = join(root, `app-ssh-${killed}-aB3dE6`);
  const others = [`app-ssh-${process.ppid}-aB3dE6`, `app-${killed}-aB3dE6`, 'app-ssh-aB3dE6'];
  for (const folder of [left, ...others.map((name) => join(root, name))]) mkdirSync(folder);
  writeFileSync(join(left, 'key'), '');
  const own = await runFolder(root, 'app-ssh');
  await expect.poll(() => existsSync(left)).toBe(false);
  await runFolder(root, 'app-ssh');
  expect([own, ...others.map((name) => join(root, name))].every(existsSync)).toBe(true);
});
