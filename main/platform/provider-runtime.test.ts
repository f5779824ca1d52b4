import { existsSync } from 'node:fs';
import { mkdir, mkdtemp, realpath, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { macosExecutionIsolation } from './execution-isolation.ts';
import { macosProviderRuntime } from './macos-provider-runtime.ts';
import { createWindowsProviderRuntime } from './windows-provider-runtime.ts';

test('on macOS a native run keeps the app’s environment, a restricted one gets the bare necessities', () => {
  const ambient = { HOME: '/me', LANG: '', PATH: '/own', CLAUDECODE: '1', SECRET: 's' };
  const folders = '/me/.local/bin:/opt/homebrew/bin:/usr/local/bin:/usr/bin:/bin';
  expect(macosProviderRuntime.environment(true, ambient, '/me')).toEqual({
    HOME: '/me',
    LANG: '',
    SECRET: 's',
    PATH: `${folders}:/own`,
  });
  expect(macosProviderRuntime.environment(false, ambient, '/me')).toEqual({
    HOME: '/me',
    PATH: folders,
  });
});

test('on Windows the tools are looked for in every absolute folder of the path', () => {
  const ambient = {
    Path: 'C:\\Tools;"C:\\Program Files\\Codex";relative;C:\\Tools',
    AppData: 'R:\\',
  };
  const runtime = createWindowsProviderRuntime(ambient);
  expect(runtime.candidates('claude-code', 'C:\\me')).toEqual([
    'C:\\me\\.local\\bin\\claude.exe',
    'C:\\me\\AppData\\Local\\Microsoft\\WinGet\\Links\\claude.exe',
    'C:\\Tools\\claude.exe',
    'C:\\Program Files\\Codex\\claude.exe',
  ]);
  const codex = runtime.candidates('codex', 'C:\\me');
  expect(codex.slice(0, 5)).toEqual([
    'C:\\me\\.local\\bin\\codex.exe',
    'C:\\me\\AppData\\Local\\Programs\\OpenAI\\Codex\\bin\\codex.exe',
    'C:\\me\\AppData\\Local\\Microsoft\\WinGet\\Links\\codex.exe',
    'C:\\Tools\\codex.exe',
    'C:\\Program Files\\Codex\\codex.exe',
  ]);
  // Three package folders with two programs each, under the package manager's prefix and two path entries.
  expect(codex).toHaveLength(5 + 18);
  expect(codex[5]).toMatch(/^R:\\npm\\node_modules\\.*codex\\vendor\\.*\\bin\\codex\.exe$/);

  const environment = runtime.environment(true, { ...ambient, home: 'other', keep: '1' }, 'C:\\me');
  expect(environment).toEqual({
    keep: '1',
    AppData: 'R:\\',
    HOME: 'C:\\me',
    USERPROFILE: 'C:\\me',
    LOCALAPPDATA: 'C:\\me\\AppData\\Local',
    PATH: `C:\\me\\.local\\bin;C:\\me\\AppData\\Local\\Programs\\OpenAI\\Codex\\bin;${ambient.Path}`,
  });
  expect(() => runtime.environment(false, ambient, 'C:\\me')).toThrow(
    'Restricted provider execution is unavailable on Windows until native isolation is verified.',
  );
});

test('on Windows everything that a program has started is gone before the app is', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'windows-'));
  const [killer, ended] = [join(folder, '\\System32\\taskkill.exe'), join(folder, 'ended')];
  await writeFile(killer, `#!/bin/sh\nsleep 0.2\necho "$@" > '${ended}'\n`, { mode: 0o700 });
  vi.stubEnv('PATH', `${folder}:${process.env.PATH}`);
  const { processes } = createWindowsProviderRuntime({ SystemRoot: '\\' });
  processes.end(50, 'SIGKILL');
  vi.unstubAllEnvs();
  expect(existsSync(ended)).toBe(true);
});

test('the isolation hides the person’s own instructions, also where they are a link', async () => {
  const home = await realpath(await mkdtemp(join(tmpdir(), 'home-')));
  await mkdir(join(home, 'settings'));
  await symlink(join(home, 'settings'), join(home, '.claude'));
  const isolation = macosExecutionIsolation(process.execPath, home);
  const policy = (await isolation.restrictedCodexSandbox()).split('\n');
  expect(policy).toHaveLength(2 + 8 + 1);
  expect(policy).toContain(`(deny file-read-data (subpath "${home}/.claude"))`);
  expect(policy.at(-1)).toBe(`(deny file-read-data (subpath "${home}/settings"))`);
  await expect(macosExecutionIsolation('/none', home).restrictedCodexSandbox()).rejects.toThrow();
});
