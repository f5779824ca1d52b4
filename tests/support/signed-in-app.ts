import { setTimeout as pause } from 'node:timers/promises';
import type { Browser, Page } from 'playwright-core';
import { EXAMPLE_ACCOUNT, seedExample } from '../../cloud/seed/index.ts';
import { PASSWORD, signInCookie, startTestCloud } from '../../cloud/test-cloud.ts';
import { desktopSignIn, desktopTransfer, SIGN_IN_PATHS } from '../../shared/cloud/index.ts';
import { startApp } from './app.ts';

/** The app with a person of the example workspace in it, and the cloud service behind it. */
export async function startSignedIn(
  environment: Record<string, string> = {},
  options: Parameters<typeof startTestCloud>[0] = {},
) {
  const cloud = await startTestCloud({
    webFolder: new URL('../../dist/renderer', import.meta.url).pathname,
    ...options,
  });
  await seedExample(cloud.database, cloud.signIn, PASSWORD);
  const app = await startSignedInApp(cloud.origin, environment);
  return {
    cloud,
    app,
    async stop() {
      await app.stop();
      await cloud.close();
    },
  };
}

/** One computer of that person, who may have several, or of somebody else. */
export async function startSignedInApp(
  origin: string,
  environment: Record<string, string>,
  email = EXAMPLE_ACCOUNT,
) {
  const app = await startApp({ apiOrigin: origin, environment });
  await app.page.getByRole('button', { name: 'Continue in browser' }).click();
  while (!app.opened().length) await pause(50);
  await app.openLink(await signInLink(origin, app.opened()[0] ?? '', email));
  await app.page.getByText('Harbor Bakery').first().waitFor();
  return app;
}

/** The link with which the page that the app has opened would end, without a browser that takes its time. */
export async function signInLink(
  origin: string,
  address: string,
  email = EXAMPLE_ACCOUNT,
): Promise<string> {
  const query = Object.fromEntries(new URL(address).searchParams);
  const answer = await fetch(origin + SIGN_IN_PATHS.transfer, {
    method: 'POST',
    headers: {
      'Content-Type': 'application/json',
      origin,
      cookie: await signInCookie(origin, email),
    },
    body: JSON.stringify(desktopSignIn.parse(query)),
  });
  return desktopTransfer.parse(await answer.json()).link;
}

/** Signs in on the page that the app has opened, and answers the link with which the browser opens the app. */
export async function signInAt(browser: Browser, address: string): Promise<string> {
  const page = await browser.newPage();
  await page.goto(address);
  await page.getByRole('button', { name: /Already have an account/ }).click();
  await page.getByLabel('Work email', { exact: true }).fill(EXAMPLE_ACCOUNT);
  await page.getByLabel('Password', { exact: true }).fill(PASSWORD);
  const transfer = page.waitForResponse((answer) => answer.url().endsWith(SIGN_IN_PATHS.transfer));
  await page.getByRole('button', { name: 'Sign in', exact: true }).click();
  const { link } = await (await transfer).json();
  await page.close();
  return link;
}

/** Connects an AI tool in the settings, and goes back to the website. */
export async function connectAiTool(page: Page, connection: 'Claude' | 'ChatGPT') {
  await page.getByRole('button', { name: 'Choose workspace' }).click();
  await page.getByRole('menuitem', { name: 'Settings' }).click();
  const group = page.getByRole('group', { name: connection });
  await group.getByRole('button', { name: 'Connect' }).click();
  await group.getByText('@stand-in.example').waitFor();
  await page.getByRole('button', { name: 'Harbor Bakery', exact: true }).click();
}

export async function openUpdates(page: Page) {
  await page.getByRole('button', { name: 'Choose workspace' }).click();
  await page.getByRole('menuitem', { name: 'Settings' }).click();
  await page.getByRole('tab', { name: 'App updates' }).click();
}

export const checkForUpdates = (page: Page) =>
  page.getByRole('button', { name: 'Check for updates' }).first().click();
