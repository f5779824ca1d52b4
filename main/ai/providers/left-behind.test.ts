import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { processGroup } from '../../platform/index.ts';
import { createProcessRecord, processesOf } from './left-behind.ts';

const START = 1_000_000;
const one = (pid: number, parent: number, group: number, seconds = 0) => ({
  pid,
  parent,
  group,
  started: START + seconds * 1000,
});

test.each([
  [
    'a program with its children, also in groups of their own',
    [one(50, 1, 50), one(60, 50, 60, 9), one(70, 60, 60, 9)],
    [50, 60, 70],
  ],
  ['what outlived its program', [one(60, 1, 50, 9), one(61, 1, 61, 9)], [60]],
  ['nothing when the number has passed on', [one(50, 1, 50, 900), one(60, 50, 50, 901)], []],
  [
    'nobody whose parent had the number of a child before',
    [one(50, 1, 0), one(60, 50, 0, 9), one(70, 60, 0, -900)],
    [50, 60],
  ],
  ['nothing that is older', [one(60, 1, 50, -900)], []],
])('finds %s', (_case, running, found) => {
  expect(processesOf([{ pid: 50, started: START }], running)).toEqual(found);
});

test.skipIf(process.platform === 'win32')(
  'the next start ends what a killed one has left, and nobody else',
  async () => {
    const file = join(mkdtempSync(join(tmpdir(), 'processes-')), 'processes.json');
    const left = spawn('/bin/sh', ['-c', 'sleep 600 & echo $!; wait'], { detached: true });
    const [child] = await once(left.stdout, 'data');
    const stranger = spawn('sleep', ['600'], { detached: true });
    const written = [
      { pid: left.pid, started: Date.now() },
      { pid: stranger.pid, started: Date.now() - 60_000 },
    ];
    writeFileSync(file, JSON.stringify(written));
    await createProcessRecord(file, processGroup.list).endLeftBehind();
    const running = (await processGroup.list()).map(({ pid }) => pid);
    expect(running).toContain(stranger.pid);
    expect(running).not.toContain(Number(String(child)));
    expect(left.signalCode).toBe('SIGTERM');
    stranger.kill();
  },
);
