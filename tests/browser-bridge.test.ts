import { afterAll, beforeAll, expect, test } from 'vitest';
import { type RunningApp, startApp } from './support/app.ts';
import { placeBrowser } from './support/browser.ts';
import { startSignedIn } from './support/signed-in-app.ts';

const browser = placeBrowser();
const environment = { HOME: browser.home, TRELLANE_BROWSER_FOLDER: browser.folder };

let cloud: Awaited<ReturnType<typeof startSignedIn>>['cloud'];
let app: RunningApp;
beforeAll(async () => {
  ({ cloud, app } = await startSignedIn(environment));
  await browser.start(cloud.origin);
});
afterAll(async () => {
  await app?.stop();
  await browser.remove();
  await cloud?.close();
});

const requirement = () => app.page.getByRole('heading', { name: 'Add browser extension' });
const getStarted = () => app.page.getByRole('heading', { name: 'Add website' });
const openGetStarted = () => app.page.getByRole('button', { name: 'Get started' }).click();
const connected = () => browser.popup.getByText('Connected to Trellane.').waitFor();

test('the app and the person’s browser find each other after one press, and from then on by themselves', async () => {
  await openGetStarted();
  await requirement().waitFor();
  await app.page.getByRole('link', { name: 'Add extension' }).click();
  await expect.poll(app.opened).toContain(`${cloud.origin}/browser-extension`);
  await browser.popup.getByRole('button', { name: 'Enable browser connection' }).click();
  await connected();
  await getStarted().waitFor();

  process.kill(app.process.pid as number, 'SIGKILL');
  await browser.popup.getByText('Waiting for Trellane.').waitFor();
  app = await startApp({ apiOrigin: cloud.origin, profile: app.profile, environment });
  await connected();
  await openGetStarted();
  await getStarted().waitFor();

  process.kill(browser.browserProcess(), 'SIGKILL');
  await requirement().waitFor();
  await browser.start(cloud.origin);
  await connected();
  await getStarted().waitFor();
});
