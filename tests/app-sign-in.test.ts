import { fileURLToPath } from 'node:url';
import { type Browser, chromium } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { EXAMPLE_ACCOUNT, seedExample } from '../cloud/seed/index.ts';
import { startTestCloud, type TestCloud } from '../cloud/test-cloud.ts';
import { SIGN_IN_PATHS } from '../shared/cloud/index.ts';
import { pause, type RunningApp, startApp } from './support/app.ts';

const PASSWORD = 'a password for this test';
let cloud: TestCloud;
let browser: Browser;
let app: RunningApp | undefined;

beforeAll(async () => {
  cloud = await startTestCloud({
    webFolder: fileURLToPath(new URL('../dist/renderer', import.meta.url)),
    prepare: ({ database, signIn }) => seedExample(database, signIn, PASSWORD),
  });
  browser = await chromium.launch({
    executablePath: process.env.TRELLANE_CHROMIUM,
    args: ['--no-sandbox'],
  });
});
afterAll(async () => {
  await app?.stop();
  await browser?.close();
  await cloud?.close();
});

test('a sign-in in the browser opens the app on the workspace, also after a restart', async () => {
  app = await startApp({ apiOrigin: cloud.origin });
  await app.page.getByRole('button', { name: 'Continue in browser' }).click();
  while (!app.opened().length) await pause(50);

  const page = await (await browser.newContext()).newPage();
  await page.goto(app.opened()[0] ?? '');
  await page.getByRole('button', { name: /Already have an account/ }).click();
  await page.getByLabel('Work email').fill(EXAMPLE_ACCOUNT);
  await page.getByLabel('Password', { exact: true }).fill(PASSWORD);
  const transfer = page.waitForResponse((answer) => answer.url().endsWith(SIGN_IN_PATHS.transfer));
  await page.getByRole('button', { name: 'Sign in', exact: true }).click();
  const { link } = await (await transfer).json();
  await app.openLink(link);
  await app.page.getByRole('button', { name: 'Harbor Bakery', exact: true }).click();

  const { profile } = app;
  await app.stop();
  app = await startApp({ apiOrigin: cloud.origin, profile });
  const bakery = app.page.getByRole('button', { name: 'Harbor Bakery', exact: true });
  await bakery.waitFor();
  await expect.poll(() => bakery.getAttribute('aria-current')).toBe('page');
});
