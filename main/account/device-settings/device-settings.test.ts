/*
 * Runs the settings store against real files in a fresh temporary folder for each test. Reading is
 * checked to fall back to the defaults without touching the file, and saving to write the whole
 * record in order. The later tests add a folder per person, whose careful choices outweigh the
 * shared record.
 */
import { mkdtemp, readdir, readFile, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { createDeviceSettings } from './index.ts';

const defaults = { brightfenOnly: false, autoInstallUpdates: true, autoPermissions: true };
let file: string;
beforeEach(async () => {
  file = join(await mkdtemp(join(tmpdir(), 'trellane-settings-')), 'device-settings.json');
});

// One bad key costs the whole record: in the last three rows brightfenOnly is true in the text,
// yet the result is the plain defaults.
test.each([
  ['no file', undefined, defaults],
  ['one key', '{"autoPermissions": false}', { ...defaults, autoPermissions: false }],
  ['a foreign key', '{"brightfenOnly": true, "other": 1}', defaults],
  ['a wrong type', '{"brightfenOnly": true, "autoPermissions": "no"}', defaults],
  ['half a file', '{"brightfenOnly": tr', defaults],
])('reads %s', async (_case, text, expected) => {
  if (text) await writeFile(file, text);
  const settings = createDeviceSettings();
  await settings.initializeDeviceSettings(file);
  expect(settings.deviceSettings()).toEqual(expected);
  if (text) expect(await readFile(file, 'utf8')).toBe(text);
});

test('saves the whole record privately, and simultaneous saves keep each other', async () => {
  const settings = createDeviceSettings();
  await settings.initializeDeviceSettings(file);
  // Neither save waits for the other here. The second merges into what the first has stored, so
  // true and false both end up in the file.
  await Promise.all([
    settings.saveDeviceSettings({ brightfenOnly: true }),
    settings.saveDeviceSettings({ autoPermissions: false }),
  ]);
  expect(await readFile(file, 'utf8')).toBe(
    '{\n  "brightfenOnly": true,\n  "autoInstallUpdates": true,\n  "autoPermissions": false\n}\n',
  );
  expect((await stat(file)).mode & 0o777).toBe(0o600);
  expect(await readdir(join(file, '..'))).toEqual(['device-settings.json']);
});

test.each([
  ['approves every action themselves', 'autoPermissions', false],
  ['keeps their AI to the app', 'brightfenOnly', true],
] as const)('whoever %s goes on doing so, whatever others here choose', async (_, name, own) => {
  let person = 'robin';
  const settings = createDeviceSettings(() => join(file, '..', 'people', person));
  await settings.initializeDeviceSettings(file);
  const choose = async (who: string, value: boolean) => {
    person = who;
    expect(await settings.saveDeviceSettings({ [name]: value })).toMatchObject({ [name]: value });
  };
  await choose('robin', own);
  await choose('june', !own);
  person = 'robin';
  // With autoPermissions, june's true went into the shared record and touched only june's folder.
  // The marker in robin's folder still turns the answer to false.
  expect([settings[name](), settings.deviceSettings()[name]]).toEqual([own, own]);
  // Only robin's own opposite choice removes that marker; were it left, the answer checked inside
  // choose would still be the old one.
  await choose('robin', !own);
});

test('refuses what is no change, and every save before start-up has read the file', async () => {
  const settings = createDeviceSettings();
  await expect(settings.saveDeviceSettings({ brightfenOnly: true })).rejects.toThrow(
    'Device settings are not ready yet.',
  );
  await settings.initializeDeviceSettings(file);
  await expect(settings.saveDeviceSettings({})).rejects.toThrow('Choose a setting to change.');
  // Reading fails because neither refused save has created the file.
  await expect(readFile(file)).rejects.toThrow();
});
