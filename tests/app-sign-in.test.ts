import { randomBytes, randomUUID } from 'node:crypto';
import { readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import type { Browser } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { EXAMPLE_ACCOUNT, seedExample } from '../cloud/seed/index.ts';
import { PASSWORD, signInCookie, startTestCloud, type TestCloud } from '../cloud/test-cloud.ts';
import {
  registrationRequests,
  SIGN_IN_PATHS,
  signInCallback,
  workspaceRequests,
} from '../shared/cloud/index.ts';
import { SCHEME } from '../shared/product.ts';
import { freePort } from '../stand-ins/free-port.ts';
import { type RunningApp, startApp } from './support/app.ts';
import { launchBrowser } from './support/launch-browser.ts';
import { playProduction } from './support/production-address.ts';
import { signInAt } from './support/signed-in-app.ts';

let cloud: TestCloud;
let production: Awaited<ReturnType<typeof playProduction>>;
let browser: Browser;
let app: RunningApp;
/** The path whose requests fail at this moment. */
let broken = '';

beforeAll(async () => {
  cloud = await startTestCloud({
    webFolder: fileURLToPath(new URL('../dist/renderer', import.meta.url)),
    prepare: ({ database, signIn }) => seedExample(database, signIn, PASSWORD),
    fault: (_, path) => (path === broken ? { kind: 'status', status: 503 } : undefined),
  });
  browser = await launchBrowser();
  production = await playProduction(cloud.origin);
  const { environment } = production;
  app = await startApp({ apiOrigin: cloud.origin, environment, isCounted: true });
});
afterAll(async () => {
  await app?.stop();
  await browser?.close();
  production?.close();
  await cloud?.close();
});

async function restart(apiOrigin = cloud.origin) {
  const { profile } = app;
  await app.stop();
  app = await startApp({ apiOrigin, profile });
}

const bakery = () => app.page.getByRole('button', { name: 'Harbor Bakery', exact: true });
const signInButton = () => app.page.getByRole('button', { name: 'Continue in browser' });

/** The page that the app opens in the browser. */
async function beginSignIn(): Promise<string> {
  const before = app.opened().length;
  await signInButton().click();
  while (app.opened().length === before) await pause(50);
  return app.opened().at(-1) ?? '';
}

async function dismissFailure() {
  await app.page.getByText('The sign-in did not finish. Try again.').waitFor();
  await app.page.getByRole('button', { name: 'OK' }).click();
}

async function signOut() {
  await app.page.getByRole('button', { name: 'Choose workspace' }).click();
  await app.page.getByRole('menuitem', { name: 'Sign out' }).click();
  await signInButton().waitFor();
}

test('a sign-in in the browser opens the app on the workspace, also after a restart and an outage', async () => {
  await app.openLink(await signInAt(browser, await beginSignIn()));
  await bakery().click();
  const session = join(app.profile, 'sign-in.json');
  expect(statSync(session).mode & 0o777).toBe(0o600);
  expect(readFileSync(session, 'utf8')).not.toContain('session_token');

  const counted = () =>
    cloud.database.selectFrom('usage_counts').select(['surface', 'screen', 'action']).execute();
  await expect.poll(counted).toEqual(
    expect.arrayContaining([
      { surface: 'desktop', screen: 'account', action: 'sign_in' },
      { surface: 'desktop', screen: 'workspace', action: 'click_button' },
    ]),
  );

  await restart(`http://localhost:${await freePort()}`);
  await app.page.getByText('Trellane can’t be reached').waitFor();
  await restart();
  await bakery().waitFor();
  await expect.poll(() => bakery().getAttribute('aria-current')).toBe('page');
  await signOut();
  await restart();
  await signInButton().waitFor();
});

test('only the link that the app waits for signs somebody in, and only once', async () => {
  const address = await beginSignIn();
  const state = new URL(address).searchParams.get('state') ?? '';
  const link = await signInAt(browser, address);
  const secret = () => randomBytes(32).toString('base64url');
  for (const other of [secret(), state]) {
    await app.openLink(signInCallback(secret(), other, randomUUID()));
    await dismissFailure();
    await app.page.reload();
    await signInButton().waitFor();
  }
  await app.openLink(link);
  await bakery().waitFor();

  await signOut();
  await beginSignIn();
  await app.openLink(link);
  await dismissFailure();
  await app.page.reload();
  await signInButton().waitFor();
});

test('a sign-out that the cloud does not confirm ends the session here, and the next person gets in', async () => {
  await app.openLink(await signInAt(browser, await beginSignIn()));
  await bakery().waitFor();
  broken = SIGN_IN_PATHS.signOut;
  await signOut();
  expect(await app.page.getByText('Could not sign out. Please try again.').count()).toBe(0);
  broken = '';
  await app.openLink(await signInAt(browser, await beginSignIn()));
  await bakery().waitFor();
});

test('the browser’s link to a website opens it in the app, once', async () => {
  await signOut();
  const robin = cloud.caller(await signInCookie(cloud.origin, EXAMPLE_ACCOUNT));
  const [example] = (await robin.ask(workspaceRequests.list, {})).workspaces;
  const workspaceId = example?.id ?? '';
  const { sites } = await robin.ask(workspaceRequests.snapshot, { org: workspaceId });
  await robin.ask(workspaceRequests.create, { body: { name: 'Another studio' } });
  const siteId = sites.find(({ name }) => name === 'Pinewood Dental')?.id;
  const handoff = await robin.ask(registrationRequests.makeHandoff, {
    body: { workspaceId, siteId },
  });

  const before = app.opened().length;
  await app.openLink(`${SCHEME}:/onboarding#intent=${handoff.id}`);
  while (app.opened().length === before) await pause(50);
  await app.openLink(await signInAt(browser, app.opened().at(-1) ?? ''));
  await app.page.getByRole('button', { name: 'Finish later' }).waitFor();
  const site = (name: string) => app.page.getByRole('button', { name, exact: true });
  await expect.poll(() => site('Pinewood Dental').getAttribute('aria-current')).toBe('page');
  await expect
    .poll(() => robin.ask(registrationRequests.handoff, { handoff: handoff.id }))
    .toMatchObject({ acknowledged: true });

  await bakery().click();
  const choose = async (workspace: string) => {
    await site('Choose workspace').click();
    await app.page.getByRole('menuitem', { name: workspace }).click();
  };
  await choose('Another studio');
  await bakery().waitFor({ state: 'detached' });
  await choose(example?.name ?? '');
  await expect.poll(() => bakery().getAttribute('aria-current')).toBe('page');
});

test('a link that starts the app leads its one window through the sign-in', async () => {
  await app.stop();
  const oldLink = signInCallback('a'.repeat(43), 'b'.repeat(43), randomUUID());
  app = await startApp({ apiOrigin: cloud.origin, switches: [oldLink] });
  await dismissFailure();
  await app.stop();
  const link = `${SCHEME}:/onboarding#intent=${randomUUID()}`;
  app = await startApp({ apiOrigin: cloud.origin, switches: [link] });
  while (!app.opened().length) await pause(50);
  await app.openLink(await signInAt(browser, app.opened()[0] ?? ''));
  await bakery().waitFor();

  // Somebody who is signed in, and presses the button of an old page, stays so.
  const { profile } = app;
  await app.stop();
  app = await startApp({ apiOrigin: cloud.origin, profile, switches: [oldLink] });
  await bakery().waitFor();
});
