import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { afterEach, expect, test } from 'vitest';
import { signInCookie } from '../cloud/test-cloud.ts';

const PASSWORD = 'a password for this test';
const folder = mkdtempSync(join(tmpdir(), 'cloud-'));
const running = new Set<ChildProcess>();
afterEach(() => {
  for (const child of running) child.kill('SIGKILL');
});

/** Starts the built program as `npm start` does, and answers what it says until it is ready or has ended. */
async function start() {
  const { DATABASE_URL: _, ...environment } = process.env;
  const child = spawn(process.execPath, ['dist/cloud/index.js', '--with-parent'], {
    stdio: ['pipe', 'pipe', 'pipe'],
    env: {
      ...environment,
      PORT: '0',
      TRELLANE_CLOUD_DATA: folder,
      TRELLANE_SEED_PASSWORD: PASSWORD,
    },
  });
  running.add(child);
  const ended = once(child, 'exit').then(([code]) => {
    running.delete(child);
    return code as number | null;
  });
  const lines: string[] = [];
  const ready = new Promise<void>((resolve) => {
    for (const output of [child.stdout, child.stderr])
      createInterface(output).on('line', (line) => {
        lines.push(line);
        if (line.includes('answers at')) resolve();
      });
  });
  await Promise.race([ready, ended]);
  const origin = /answers at (\S+)/.exec(lines.join('\n'))?.[1] ?? '';
  return { child, ended, lines, origin };
}

test('a first start has an example to sign in to, which outlives the program', async () => {
  const first = await start();
  expect(first.lines).toContain(`Sign in as robin@studio.example with ${PASSWORD}`);
  const cookie = await signInCookie(first.origin, 'robin@studio.example', PASSWORD);
  const names = async (origin: string) => {
    const read = async (path: string) =>
      (await fetch(`${origin}/api/${path}`, { headers: { cookie } })).json();
    const { workspaces } = await read('workspaces');
    const { sites, hosting, chats } = await read(`workspaces/${workspaces[0].id}/snapshot`);
    const { connected } = await read('account/github/connection');
    return [workspaces[0].name, sites.length, hosting.length, chats.length > 3, connected];
  };
  expect(await names(first.origin)).toEqual(['Vale Studio', 4, 2, true, true]);

  const beside = await start();
  expect(await beside.ended).toBe(1);
  expect(beside.lines).toEqual([expect.stringContaining('is in use by process')]);

  first.child.stdin?.end();
  expect(await first.ended).toBe(0);
  const second = await start();
  expect(await names(second.origin)).toEqual(['Vale Studio', 4, 2, true, true]);
  second.child.kill('SIGTERM');
  expect(await second.ended).toBe(0);
});
