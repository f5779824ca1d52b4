import { afterAll, beforeAll, expect, test } from 'vitest';
import { placeAiTools } from './support/ai-tools.ts';
import { type RunningApp, startApp } from './support/app.ts';
import { placeBrowser } from './support/browser.ts';
import { connectAiTool, startSignedIn } from './support/signed-in-app.ts';

const browser = placeBrowser();
const environment = {
  HOME: browser.home,
  TRELLANE_BROWSER_FOLDER: browser.folder,
  TRELLANE_AI_TOOLS: placeAiTools().folder,
};

let cloud: Awaited<ReturnType<typeof startSignedIn>>['cloud'];
let app: RunningApp;
beforeAll(async () => {
  ({ cloud, app } = await startSignedIn(environment));
  await connectAiTool(app.page, 'Claude');
  // Nobody needs the extension for a hosting that is connected already.
  for (const table of ['websites', 'hostings'] as const)
    await cloud.database.deleteFrom(table).execute();
  await app.page.reload();
  await browser.start(cloud.origin);
});
afterAll(async () => {
  await app?.stop();
  await browser.remove();
  await cloud?.close();
});

const requirement = () => app.page.getByRole('heading', { name: 'Add browser extension' });
const getStarted = () => app.page.getByLabel('Hosting provider');
const press = (name: string) => app.page.getByRole('button', { name, exact: true }).click();
async function openGetStarted() {
  await press('Get started');
  await press('Website setup');
}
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
