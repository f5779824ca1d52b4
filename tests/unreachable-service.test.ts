/*
 * Runs an example whose service answers 502 wherever the pattern in away matches, and checks how
 * the windows tell of it. The pattern is looked up at each request, so assigning a new one takes
 * effect with the next request and without a restart. Both tests share it and put it back to one
 * that fits only an empty path, which means that the service is there again.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type Example, startExample } from './support/window.ts';

let example: Example;
/** The requests that get no answer from the service. */
let away = /^$/;

beforeAll(async () => {
  example = await startExample({
    fault: (_method, path) => (away.test(path) ? { kind: 'status', status: 502 } : undefined),
  });
});
afterAll(() => example?.close());

test('what cannot be read is not said to be missing, but once that it cannot, and one press reads all of it', async () => {
  const { page } = await example.open({ size: { width: 1440, height: 900 } });
  await page.locator('main').getByRole('tab').first().waitFor();
  // Changes only the fragment, so the page is not loaded anew and keeps what it already knows or
  // has failed to read.
  const open = (address: string) =>
    page.evaluate((next) => {
      window.location.hash = next;
    }, `/${address}`);
  const alerts = page.getByRole('alert').filter({ visible: true });
  // The shortened word covers both repository and repositories. Several readings fail at once, yet
  // one alert is allowed.
  away = /\/(repositor|documents|tasks|github)/;
  await page.getByRole('button', { name: 'Harbor Bakery', exact: true }).click();
  await open('website-settings?section=repositories');
  await expect.poll(() => alerts.count()).toBe(1);
  // "Not chosen" would claim that there is no repository, while in truth it could not be read.
  expect(await page.getByText('Not chosen').count()).toBe(0);
  await open('actions');
  await page.getByRole('tab', { name: 'Backlog', exact: true }).waitFor();
  await expect.poll(() => alerts.count()).toBe(1);

  await open('website-settings?section=repositories');
  // The first on the screen says it for all, once it has failed, too.
  const tryAgain = page.locator('main').getByRole('button', { name: 'Try again' });
  await tryAgain.waitFor();
  // The service is back before the press, so a single press has to bring both the repositories and
  // the documents.
  away = /^$/;
  await tryAgain.click();
  await page.getByText('Not chosen').waitFor();
  await page.getByRole('button', { name: 'architecture.md' }).waitFor();
  await expect.poll(() => alerts.count()).toBe(0);
});

test('a service that is away is said once, wherever one looks, and what was missing comes by itself', async () => {
  const { page } = await example.open();
  await page.locator('main').getByRole('tab').first().waitFor();
  const alerts = page.getByRole('alert').filter({ visible: true });
  // Compares the whole list of alerts, so none and two both fail, and the place in the message
  // tells where. There may be just one button for trying again, too.
  const once = async (place: string) => {
    await page.evaluate((next) => {
      window.location.hash = next;
    }, place);
    await expect
      .poll(() => alerts.allInnerTexts(), { message: place })
      .toEqual([expect.stringContaining('Trellane can’t be reached')]);
    expect(await page.getByRole('button', { name: /again|retry/i }).count()).toBe(1);
  };
  // Spares the paths that begin with /api/auth, so the window stays signed in while the rest of
  // the API fails.
  away = /^\/api\/(?!auth)/;
  await page.getByRole('button', { name: 'Harbor Bakery', exact: true }).click();
  await page.getByRole('button', { name: 'Opening hours for the holidays', exact: true }).click();
  await once('/chat');
  expect(await page.getByText('Ready', { exact: true }).count()).toBe(0);
  const places = [
    '/actions',
    '/website-settings?section=repositories',
    '/connectors?section=hotjar',
    '/team',
  ];
  for (const place of places) await once(place);

  // A window opened during the outage has nothing to show from before, so its one button is "Try
  // again".
  const later = (await example.open()).page;
  const message = later.getByRole('alert').getByText('Trellane can’t be reached');
  await message.waitFor();
  expect(await later.getByRole('button').allInnerTexts()).toEqual(['Try again']);
  // Nobody presses anything from here on: the new window has to fill itself, and the alert in the
  // first has to go by itself.
  away = /^$/;
  await later.getByText('Pinewood Dental').first().waitFor();
  await alerts.waitFor({ state: 'detached' });
  // The conversation that was opened meanwhile comes, too.
  await page.evaluate(() => {
    window.location.hash = '/chat';
  });
  await page.getByText('Yes please, and make it a little shorter on phones.').waitFor();
});
