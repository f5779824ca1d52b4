import { mkdir, mkdtemp, realpath, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import {
  chooseDesktopPlatform,
  composeDesktopPlatform,
  type DesktopPlatform,
  developerExecutable,
  developerLaunch,
  ProviderRuntimeUnavailableError,
  readDeveloperProfile,
} from './index.ts';

const core = { prepare: async () => '' };
const parts = { sealedCore: core, windowsCore: core };

test('what a system lacks says so with its own name', async () => {
  const linux = composeDesktopPlatform('linux', parts);
  expect(await linux.browserBridge.start()).toEqual({ ready: true });
  await expect(linux.browserBridge.showSetup('run')).rejects.toThrow(
    'Browser Bridge is not available in Trellane for linux yet.',
  );
  expect(() => linux.providerRuntime.candidates('codex', '/')).toThrow(
    ProviderRuntimeUnavailableError,
  );
  await expect(
    composeDesktopPlatform('win32', parts).executionIsolation.restrictedCodexSandbox(),
  ).rejects.toThrow('Restricted provider execution is not available on windows yet.');
  expect(() => composeDesktopPlatform('sunos', parts)).toThrow(
    'Unsupported desktop operating system: sunos',
  );
});

test('an unpackaged build may take another record', () => {
  const environment = {
    TRELLANE_PLATFORM: 'macos',
    TRELLANE_SHELL: '/bin/bash',
    TRELLANE_AI_TOOLS: '/tools',
  };
  const here = { systemName: 'linux', environment };
  const borrowed = chooseDesktopPlatform({ ...here, packaged: false }, parts);
  expect(borrowed).toMatchObject({ os: 'macos', terminalShell: '/bin/bash' });
  const firstPlace = (platform: DesktopPlatform) =>
    platform.providerRuntime.candidates('claude-code', '/me')[0];
  expect(firstPlace(borrowed)).toBe('/tools/claude');
  const packaged = { systemName: 'darwin', environment, packaged: true };
  expect(firstPlace(chooseDesktopPlatform(packaged, parts))).toBe('/me/.local/bin/claude');
  expect(chooseDesktopPlatform({ ...here, packaged: true }, parts).os).toBe('linux');
});

let base: string;
let home: string;
let personal: string;
let file: string;
beforeEach(async () => {
  base = await realpath(await mkdtemp(join(tmpdir(), 'trellane-profile-')));
  [home, personal] = [join(base, 'test-account'), join(base, 'personal')];
  await mkdir(home);
  await mkdir(personal);
  await mkdir(join(base, 'data'));
  file = join(base, 'data', 'developer-runtime.json');
});
const write = (value: unknown) =>
  writeFile(file, typeof value === 'string' ? value : JSON.stringify(value));

test('the developer profile protects real folders of other accounts only', async () => {
  expect(await readDeveloperProfile(file, 'macos', home)).toBeUndefined();
  await write({ enabled: false });
  expect(await readDeveloperProfile(file, 'windows', home)).toBeUndefined();

  await symlink(personal, join(base, 'link'));
  await write({ version: 2, enabled: true, protectedHomes: [personal, join(base, 'link')] });
  const profile = await readDeveloperProfile(file, 'macos', home);
  expect(profile).toEqual({
    workspace: join(base, 'data', 'provider-workspace'),
    protectedHomes: [personal],
  });
  await expect(readDeveloperProfile(file, 'linux', home)).rejects.toThrow('version 2');

  await writeFile(join(personal, 'codex'), '');
  await symlink(join(personal, 'codex'), join(base, 'codex'));
  await expect(developerExecutable(join(base, 'codex'), profile)).rejects.toThrow(
    'Install the official CLI in the test OS account',
  );
});

test.each([
  ['half a text', '{"version": 2', 'Could not read the developer runtime profile.'],
  ['no object', '7', 'Invalid developer runtime profile.'],
  ['an old version', { version: 1, enabled: true, protectedHomes: ['/x'] }, 'version 2'],
  ['a relative home', { version: 2, enabled: true, protectedHomes: ['x'] }, 'version 2'],
])('the developer profile refuses %s', async (_case, value, sentence) => {
  await write(value);
  await expect(readDeveloperProfile(file, 'macos', home)).rejects.toThrow(sentence);
});

test('the account’s own home and folders around it stay available', async () => {
  for (const listed of [home, base, file]) {
    await write({ version: 2, enabled: true, protectedHomes: [listed] });
    await expect(readDeveloperProfile(file, 'macos', home)).rejects.toThrow('separate OS account');
  }
});

test('a launch joins the policies under one head', async () => {
  const sandboxLauncher = '/usr/bin/sandbox-exec';
  const launch = (policy: string | undefined, protectedHomes?: string[]) =>
    developerLaunch('/bin/ls', ['-l'], policy, {
      profile: protectedHomes && { workspace: '/w', protectedHomes },
      sandboxLauncher,
    });
  expect(await launch(undefined)).toEqual({ executable: '/bin/ls', args: ['-l'] });
  expect((await launch('(version 1)')).args).toEqual(['-p', '(version 1)\n', '/bin/ls', '-l']);
  const both = (await launch('(version 1)\n(allow default)', ['/Users/a "b"'])).args[1];
  expect(both).toBe(
    '(version 1)\n(allow default)\n(deny file-read-data (subpath "/Users/a \\"b\\""))\n(deny file-write* (subpath "/Users/a \\"b\\""))\n',
  );
});
