import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { type Browser, chromium, type Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import {
  EXAMPLE_ACCOUNT,
  placeExampleRepositories,
  placeExampleSkill,
  seedExample,
} from '../cloud/seed/index.ts';
import { PASSWORD, startTestCloud, type TestCloud } from '../cloud/test-cloud.ts';
import { openWindow, signInWindow } from './support/window.ts';

const gitFolder = mkdtempSync(join(tmpdir(), 'git-'));
const gitHubFolder = mkdtempSync(join(tmpdir(), 'github-'));
let cloud: TestCloud;
let browser: Browser;
let page: Page;

beforeAll(async () => {
  cloud = await startTestCloud({
    webFolder: fileURLToPath(new URL('../dist/renderer', import.meta.url)),
    gitFolder,
    gitHubFolder,
    prepare: ({ database, signIn }) => seedExample(database, signIn, PASSWORD),
  });
  const { database } = cloud;
  await placeExampleRepositories({ database, gitHubFolder });
  await placeExampleSkill({ database, gitFolder, gitHubFolder });
  browser = await chromium.launch({ executablePath: process.env.TRELLANE_CHROMIUM });
  const window = await openWindow(browser, cloud);
  page = window.page;
  page.setDefaultTimeout(15_000);
  await page.getByRole('button', { name: 'Continue in browser' }).waitFor();
  await signInWindow(window, cloud, EXAMPLE_ACCOUNT);
  await page.getByRole('tab').first().waitFor();
});
afterAll(async () => {
  await browser?.close();
  await cloud?.close();
});

const button = (name: string) => page.getByRole('button', { name, exact: true });
const shot = (name: string) => page.screenshot({ path: `/tmp/shots21/${name}.png` });

test('look', async () => {
  await button('Harbor Bakery').click();
  await page.getByRole('tab', { name: 'Skills' }).click();
  await page.getByRole('tab', { name: 'Project skills' }).waitFor();
  await page.waitForTimeout(1000);
  await shot('x1');
  await page.getByTitle('Opening hours', { exact: true }).click();
  await page.getByText('GitHub source').waitFor();
  await page.waitForTimeout(1000);
  await shot('x2');
  await button('Disable Opening hours for this project').click();
  await page.waitForTimeout(1000);
  await page.getByRole('tab', { name: 'Workspace skills' }).click();
  await shot('x3');
  await button('Skills').first().click();
  await page.getByRole('tab', { name: 'My skills' }).click();
  await button('Create in chat').click();
  await page.waitForTimeout(1500);
  await shot('c1');
});
