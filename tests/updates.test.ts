import { execFileSync } from 'node:child_process';
import { generateKeyPairSync, type KeyObject } from 'node:crypto';
import { once } from 'node:events';
import { existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { seedExample } from '../cloud/seed/index.ts';
import { PASSWORD, startTestCloud, type TestCloud } from '../cloud/test-cloud.ts';
import { bundlePlaces } from '../stand-ins/mac-app/bundle.ts';
import { type RunningApp, startApp } from './support/app.ts';
import {
  applicationsFolder,
  installedVersion,
  packageMacApp,
  publishMacApp,
} from './support/mac-app.ts';
import {
  checkForUpdates,
  connectAiTool,
  openUpdates,
  signInLink,
} from './support/signed-in-app.ts';
import { canSignForWindows, packageWindowsApp, publishWindowsApp } from './support/windows-app.ts';

let cloud: TestCloud;
let updates: string;
let folder: string;
let bundle: string;
let key: KeyObject;
let app: RunningApp;
/** Packages are sent only after this. */
let held: Promise<void> | undefined;
const newKey = () => generateKeyPairSync('ed25519').privateKey;

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'mac-'));
  updates = mkdtempSync(join(tmpdir(), 'releases-'));
  cloud = await startTestCloud({
    updateFolder: updates,
    fault: (_method, path) =>
      held && path.endsWith('.zip') ? { kind: 'held', until: held } : undefined,
    webFolder: new URL('../dist/renderer', import.meta.url).pathname,
  });
  await seedExample(cloud.database, cloud.signIn, PASSWORD);
  key = newKey();
  bundle = packageMacApp(applicationsFolder(join(folder, 'Applications')), '1.0.0', key);
});
afterAll(async () => {
  await app?.stop();
  await cloud?.close();
});

const start = () =>
  startApp({
    apiOrigin: cloud.origin,
    program: bundlePlaces(bundle).program,
    profile: app?.profile,
    // The home of an account whose browser the app may tell of itself.
    environment: { HOME: folder },
  });

function release(version: string, signer = key) {
  const place = mkdtempSync(join(folder, 'release-'));
  publishMacApp(updates, packageMacApp(place, version, signer), version);
  rmSync(place, { recursive: true });
}

const installed = () => installedVersion(bundle);

const openSettings = () => openUpdates(app.page);
const checkNow = () => checkForUpdates(app.page);

async function signIn() {
  await app.page.getByRole('button', { name: 'Continue in browser' }).click();
  while (!app.opened().length) await pause(50);
  await app.openLink(await signInLink(cloud.origin, app.opened()[0] ?? ''));
  await app.page.getByText('Harbor Bakery').first().waitFor();
}

test('the app finds its next version, which takes its place after it has quit', async () => {
  app = await start();
  await signIn();

  release('1.1.0');
  let goOn = () => {};
  held = new Promise((resolve) => {
    goOn = resolve;
  });
  await openSettings();
  await checkNow();
  // Killed at its work, it begins again where it may.
  await app.page.getByText('1.1.0').first().waitFor();
  app.process.kill('SIGKILL');
  await once(app.process, 'exit');
  goOn();
  held = undefined;
  app = await start();
  await app.page.getByText('Harbor Bakery').first().waitFor();
  await openSettings();
  await checkNow();
  await app.page.getByText('1.1.0 is ready and installs when you quit').first().waitFor();
  await app.stop();
  await expect.poll(installed).toBe('1.1.0');

  app = await start();
  await app.page.getByText('Harbor Bakery').first().waitFor();
});

test('a package that somebody else has signed, or changed, is refused, and the app works on', async () => {
  await openSettings();
  release('1.2.0', newKey());
  await checkNow();
  await app.page
    .getByText('This update could not be verified and was not installed.')
    .first()
    .waitFor();

  release('1.3.0');
  writeFileSync(join(updates, 'Trellane-1.3.0.zip'), 'changed');
  await checkNow();
  await expect.poll(() => existsSync(`${bundle}.installation`)).toBe(false);
  await app.page
    .getByText('This update could not be verified and was not installed.')
    .first()
    .waitFor();
  await app.stop();
  expect(installed()).toBe('1.1.0');
  app = await start();
});

test('a restart into the next version asks before it ends what a reply has left running', async () => {
  const { page } = app;
  execFileSync(process.execPath, ['scripts/ai-tools.mjs', join(folder, '.local/bin')]);
  await connectAiTool(page, 'Claude');
  const field = page.locator('.surface[data-shown]').last().getByLabel('Message Trellane');
  await field.fill('#background 0 #command sleep 600');
  await field.press('Enter');
  await page.getByText('It runs in the background.').waitFor();
  await page.getByRole('button', { name: 'Stop response' }).waitFor({ state: 'hidden' });

  release('1.4.0');
  await openSettings();
  await checkNow();
  const restart = page.getByRole('button', { name: 'Restart to update' }).first();
  await restart.click();
  await page.getByRole('button', { name: 'Keep open' }).click();
  await restart.waitFor();
});

test.runIf(canSignForWindows)(
  'on Windows, only an installer that we have signed is started, at the next quit or when asked, and the app waits for it',
  async () => {
    await app?.stop();
    const place = applicationsFolder(join(folder, 'Programs'));
    const windows = packageWindowsApp(place, '1.0.0');
    const { program, environment, ours, somebodyElse, pretender } = windows;
    const startWindows = (profile?: string) =>
      startApp({
        apiOrigin: cloud.origin,
        program,
        profile,
        environment: { HOME: folder, ...environment },
      });
    app = await startWindows();
    await signIn();
    await openSettings();
    const refusal = app.page.getByText('This update could not be verified and was not installed.');
    for (const [version, signer] of [
      ['1.1.0', somebodyElse],
      ['1.2.0', pretender],
    ] as const) {
      publishWindowsApp(updates, version, signer);
      await checkNow();
      await app.page.getByText(version).first().waitFor();
      await refusal.first().waitFor();
    }

    publishWindowsApp(updates, '1.3.0', ours);
    const installer = expect.stringMatching(/1\.3\.0-windows-x64\.exe$/);
    const restart = () => app.page.getByRole('button', { name: 'Restart to update' }).first();
    await checkNow();
    await restart().waitFor();
    expect(windows.started()).toEqual([]);
    await app.stop();
    await expect.poll(windows.started).toEqual([installer, '--updated', '/S']);

    // Somebody opens the app again while it is at its work, which would end the app.
    windows.setInstalling(true);
    await expect(startWindows(app.profile)).rejects.toThrow('The app ended before');
    expect(windows.reopened()).toEqual([]);
    windows.setInstalling(false);
    await expect
      .poll(windows.reopened)
      .toEqual([windows.executable, `"--user-data-dir=${app.profile}"`]);

    // The installer has changed nothing.
    app = await startWindows(app.profile);
    await openSettings();
    await checkNow();
    const ended = once(app.process, 'exit');
    // The page may be gone before it can tell that it was pressed.
    await restart()
      .click()
      .catch(() => {});
    await ended;
    await expect.poll(windows.started).toEqual([installer, '--updated', '--force-run']);
  },
);
