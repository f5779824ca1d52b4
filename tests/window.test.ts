import { fileURLToPath } from 'node:url';
import { type Browser, chromium } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { EXAMPLE_ACCOUNT, seedExample } from '../cloud/seed/index.ts';
import { startTestCloud, type TestCloud } from '../cloud/test-cloud.ts';
import { openWindow, signInWindow } from './support/window.ts';

const PASSWORD = 'a password for this test';
let cloud: TestCloud;
let browser: Browser;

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
  await browser?.close();
  await cloud?.close();
});

test('signed in, a person sees their websites and conversations', async () => {
  const window = await openWindow(browser, cloud);
  const { page } = window;
  await page.getByRole('button', { name: 'Continue in browser' }).waitFor();
  await signInWindow(window, cloud, EXAMPLE_ACCOUNT, PASSWORD);
  await page.getByRole('button', { name: 'Pinewood Dental', exact: true }).click();
  await page.getByRole('button', { name: 'Contact form sends no mail', exact: true }).click();
  expect(await page.getByRole('tab').allTextContents()).toEqual([
    'New conversation',
    'Contact form sends no mail',
  ]);
});
