import { execFileSync, spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, readdirSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { build } from 'vite';
import { beforeAll, beforeEach, expect, test } from 'vitest';
import { canHide } from './support/ai-tools.ts';

const program = mkdtempSync(join(tmpdir(), 'copy-work-'));
const work = join(program, 'work.mjs');
let root: string;

beforeAll(async () => {
  await build({
    configFile: false,
    logLevel: 'error',
    ssr: { noExternal: true },
    build: {
      ssr: 'tests/support/copy-work.ts',
      outDir: program,
      emptyOutDir: false,
      rolldownOptions: { output: { entryFileNames: 'work.mjs' } },
    },
  });
});
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'copies-'));
});

/** Runs a copy until a while after it has entered a phase. */
async function killedIn(phase: string, wait: number, ...localApp: string[]) {
  const copy = spawn(process.execPath, [work, root, ...localApp], {
    stdio: ['ignore', 'ignore', 'inherit', 'ipc'],
  });
  copy.on('message', async (entered) => {
    if (entered !== phase) return;
    await pause(wait);
    copy.kill('SIGKILL');
  });
  const [, signal] = await once(copy, 'exit');
  return signal;
}

test('a copy that is killed again and again is whole in the end, and leaves nothing beside it', async () => {
  const moments = [
    ['checking-access', 0],
    ['copying-files', 0],
    ['copying-files', 50],
    ['verifying-copy', 0],
    ...[0, 20, 50, 100, 200, 400].map((wait) => ['saving-backup', wait] as const),
  ] as const;
  const signals = [];
  for (const [phase, wait] of moments) signals.push(await killedIn(phase, wait));
  expect(signals.slice(0, 6)).toEqual(Array(6).fill('SIGKILL'));
  expect(execFileSync(process.execPath, [work, root], { encoding: 'utf8' })).toBe('500\n');
  const names = readdirSync(root).map((name) => name.replace(/-.*/, ''));
  expect(names).toEqual(['backup', 'working']);
});

test('a database server doesn’t outlive a killed copy', async () => {
  const localApp = join(program, 'Local.app');
  execFileSync(process.execPath, ['scripts/local-app.mjs', localApp]);
  const folders = () => readdirSync('/tmp').filter((name) => name.startsWith('trellane-db-'));
  const before = folders();
  const newFolders = () => folders().filter((name) => !before.includes(name));
  const killed = killedIn('verifying-copy', 3000, localApp);
  // Other tests’ servers begin and end meanwhile.
  await expect.poll(newFolders).not.toEqual([]);
  const [folder = ''] = newFolders();
  await killed;
  await expect.poll(folders).not.toContain(folder);
  expect(execFileSync('ps', ['-eo', 'args'], { encoding: 'utf8' })).not.toContain(folder);
});

test.runIf(canHide)('a copy that a full disk has ended goes on when there is room', () => {
  const place = join(root, 'disk');
  mkdirSync(place);
  const copy = `${process.execPath} ${work} ${place}/copy`;
  const mount = (options: string) => `mount -t tmpfs -o ${options} disk ${place}`;
  const script = `${mount('size=3m')}; ${copy}; ls -A ${place}/copy; ${mount('remount,size=99m')}; ${copy}; ls -A ${place}/copy`;
  const { stdout } = spawnSync('unshare', ['-rm', 'sh', '-c', script], { encoding: 'utf8' });
  expect(stdout.replace(/-[0-9a-f-]{36}/g, '')).toMatch(
    /^ENOSPC: .*\n\.partial\n500\nbackup\nworking\n$/,
  );
});
