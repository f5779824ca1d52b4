import { spawnSync } from 'node:child_process';
import { readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { type Browser, chromium } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { EXAMPLE_ACCOUNT, seedExample } from '../cloud/seed/index.ts';
import { PASSWORD, startTestCloud, type TestCloud } from '../cloud/test-cloud.ts';
import { SIGN_IN_PATHS } from '../shared/cloud/index.ts';
import { type RunningApp, startApp } from './support/app.ts';

let cloud: TestCloud;
let browser: Browser;
let app: RunningApp;

beforeAll(async () => {
  cloud = await startTestCloud({
    webFolder: fileURLToPath(new URL('../dist/renderer', import.meta.url)),
  });
  await seedExample(cloud.database, cloud.signIn, PASSWORD);
  browser = await chromium.launch({ executablePath: process.env.TRELLANE_CHROMIUM });
});
afterAll(async () => {
  await app?.stop();
  await browser?.close();
  await cloud?.close();
});

/** Signs in on the page that the app has opened, and answers the link that leads back. */
async function signInInBrowser(address: string): Promise<string> {
  const page = await (await browser.newContext()).newPage();
  await page.goto(address);
  await page.getByRole('button', { name: /Already have an account/ }).click();
  await page.getByLabel('Work email', { exact: true }).fill(EXAMPLE_ACCOUNT);
  await page.getByLabel('Password', { exact: true }).fill(PASSWORD);
  const transfer = page.waitForResponse((response) =>
    response.url().endsWith(SIGN_IN_PATHS.transfer),
  );
  await page.getByRole('button', { name: 'Sign in', exact: true }).click();
  const { link } = await (await transfer).json();
  await page.context().close();
  return link;
}

test('a person signs in through the browser and stays signed in', async () => {
  app = await startApp({ apiOrigin: cloud.origin });
  await app.page.getByRole('button', { name: 'Continue in browser' }).click();
  await expect.poll(() => app.opened().length).toBe(1);
  const link = await signInInBrowser(app.opened()[0] ?? '');

  const foreign = link.replace(/state=[^&]+/, 'state=somebody-else');
  expect(foreign).not.toBe(link);
  await app.openLink(foreign);
  await app.page.getByRole('button', { name: 'Continue in browser' }).waitFor();

  await app.openLink(link);
  await app.page.getByText('Harbor Bakery').first().waitFor();
  const session = join(app.profile, 'sign-in.json');
  expect(statSync(session).mode & 0o777).toBe(0o600);
  expect(readFileSync(session, 'utf8')).not.toContain('session_token');

  await app.stop();
  app = await startApp({ apiOrigin: cloud.origin, profile: app.profile });
  await app.page.getByText('Harbor Bakery').first().waitFor();
});

test('the page’s process dies, and the window comes back where it was', async () => {
  const session = await app.page.context().newCDPSession(app.page);
  void session.send('Page.crash').catch(() => {});
  await app.rejoin();
  await app.page.getByText('Harbor Bakery').first().waitFor();
});

test('a relative profile folder stops the start', () => {
  const dist = fileURLToPath(new URL('../dist/', import.meta.url));
  const start = spawnSync(
    process.execPath,
    ['--import', `${dist}stand-ins/shell.js`, `${dist}main/index.js`, '--user-data-dir=here'],
    { encoding: 'utf8', timeout: 10_000 },
  );
  expect(start.stderr).toContain('Invalid profile directory');
  expect(start.status).toBe(1);
});
