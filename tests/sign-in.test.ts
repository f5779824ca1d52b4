import { createHash, randomBytes } from 'node:crypto';
import { fileURLToPath } from 'node:url';
import type { Browser, Page } from 'playwright-core';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { PASSWORD, startTestCloud, type TestCloud } from '../cloud/test-cloud.ts';
import {
  accountRequests,
  invitationRequests,
  readSignInCallback,
  SIGN_IN_PATHS,
  teamRequests,
  workspaceRequests,
} from '../shared/cloud/index.ts';
import { launchBrowser } from './support/launch-browser.ts';

let cloud: TestCloud;
let browser: Browser;
let page: Page;
/** The path whose requests fail at this moment. */
let broken = '';

beforeAll(async () => {
  cloud = await startTestCloud({
    webFolder: fileURLToPath(new URL('../dist/renderer', import.meta.url)),
    fault: (_, path) => (path === broken ? { kind: 'status', status: 503 } : undefined),
  });
  await cloud.person('ann@studio.example');
  browser = await launchBrowser();
});
afterAll(async () => {
  await browser?.close();
  await cloud?.close();
});
beforeEach(async () => {
  await page?.context().close();
  page = await (await browser.newContext()).newPage();
});

async function fillIn(fields: Record<string, string>) {
  for (const [label, value] of Object.entries(fields))
    await page.getByLabel(label, { exact: true }).fill(value);
}

/** What the desktop app adds to the address of the page that it opens. */
const desktopQuery = (state = randomBytes(32).toString('base64url')) =>
  new URLSearchParams({
    client_id: 'trellane-desktop',
    code_challenge: createHash('sha256').update(randomBytes(32)).digest('base64url'),
    state,
  });

test('the desktop app’s sign-in leads through the page and back into the app', async () => {
  const state = randomBytes(32).toString('base64url');
  const query = desktopQuery(state);
  await page.goto(`${cloud.origin}/sign-in?${query}`);
  await page.getByRole('heading', { name: 'Create your account.' }).waitFor();
  await page.getByRole('button', { name: /Already have an account/ }).click();
  await fillIn({ 'Work email': 'ann@studio.example', Password: 'not the password' });
  await page.keyboard.press('Enter');
  await page.getByRole('alert').waitFor();

  await page.keyboard.press('ControlOrMeta+A');
  await page.keyboard.type(PASSWORD);
  const transfer = page.waitForResponse((response) =>
    response.url().endsWith(SIGN_IN_PATHS.transfer),
  );
  await page.getByRole('button', { name: 'Sign in', exact: true }).click();
  const { link } = await (await transfer).json();
  expect(readSignInCallback(link)).toMatchObject({ state });
  await page.getByRole('heading', { name: 'Return to Trellane' }).waitFor();

  await page.reload();
  await page.getByText('Continue as ann@studio.example.').waitFor();
  await page.getByRole('button', { name: 'Connect desktop' }).waitFor();
});

test('without the app a person signs in and out on the web', async () => {
  await page.goto(cloud.origin);
  await fillIn({ 'Work email': 'ann@studio.example', Password: PASSWORD });
  await page.getByRole('button', { name: 'Sign in', exact: true }).click();
  await page.getByText('ann@studio.example').waitFor();
  broken = SIGN_IN_PATHS.signOut;
  await page.getByRole('button', { name: 'Sign out' }).click();
  await page.getByText('Could not sign out. Please try again.').waitFor();
  broken = accountRequests.me.path;
  await page.reload();
  await page.getByRole('button', { name: 'Try again' }).waitFor();
  broken = '';
  await page.getByRole('button', { name: 'Try again' }).click();
  await page.getByText('ann@studio.example').waitFor();

  await page.getByRole('button', { name: 'Sign out' }).click();
  await page.getByRole('heading', { name: 'Welcome back' }).waitFor();
  await page.reload();
  await page.getByRole('heading', { name: 'Welcome back' }).waitFor();
});

test('an invited person goes on from where a failure stopped them', async () => {
  const owner = await cloud.person('owner@studio.example');
  const { id: org } = await owner.ask(workspaceRequests.create, { body: { name: 'Studio' } });
  const invitation = { org, body: { email: 'new@studio.example', role: 'editor' as const } };
  await owner.ask(teamRequests.invite, invitation);
  await page.goto(cloud.mailedLink().replace('#', `?${desktopQuery()}#`));
  await fillIn({ 'Your name': 'New Person', Password: PASSWORD });
  broken = invitationRequests.accept.path;
  await page.getByRole('button', { name: 'Create account & join' }).click();
  await page.getByRole('alert').waitFor();

  broken = '';
  await page.getByRole('button', { name: 'Connect desktop' }).click();
  const again = page.getByRole('button', { name: 'Open Trellane again' });
  const transfer = page.waitForResponse((response) =>
    response.url().endsWith(SIGN_IN_PATHS.transfer),
  );
  await again.click();
  expect((await transfer).ok()).toBe(true);
  expect(await page.getByRole('alert').count()).toBe(0);
});

test('a second click while the next page loads accepts nothing twice', async () => {
  const owner = await cloud.person('boss@studio.example');
  const { id: org } = await owner.ask(workspaceRequests.create, { body: { name: 'Studio' } });
  const body = { email: 'ann@studio.example', role: 'editor' as const };
  await owner.ask(teamRequests.invite, { org, body });
  await page.goto(cloud.mailedLink());
  await page.getByRole('button', { name: /Already have an account/ }).click();
  await fillIn({ Password: PASSWORD });
  let accepted = 0;
  page.on('request', (request) => {
    if (request.url().endsWith(invitationRequests.accept.path)) accepted++;
  });
  const clickedAgain = new Promise<void>((resolve) => page.exposeFunction('clickedAgain', resolve));
  await page.evaluate(() =>
    setInterval(() => {
      const button = document.querySelector<HTMLButtonElement>('button[type=submit]:enabled');
      if (button?.textContent !== 'Accept invitation') return;
      button.click();
      (window as unknown as { clickedAgain(): void }).clickedAgain();
    }, 20),
  );
  await page.route(/joined=/, async (route) => {
    await clickedAgain;
    await route.continue();
  });
  await page.getByRole('button', { name: 'Sign in', exact: true }).click();
  await page.getByRole('heading', { name: 'Your invitation is accepted' }).waitFor();
  expect(accepted).toBe(1);
});

test('a broken invitation is refused without a question to the service', async () => {
  let asked = 0;
  page.on('request', (request) => {
    if (request.url().includes('/api/invites')) asked++;
  });
  await page.goto(`${cloud.origin}/sign-in#invite=${'A'.repeat(64)}`);
  await page.getByRole('heading', { name: 'Invitation link is no longer valid' }).waitFor();
  expect(asked).toBe(0);
});
