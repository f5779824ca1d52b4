import { afterAll, beforeAll, expect, test } from 'vitest';
import { type Example, startExample } from './support/window.ts';

let example: Example;
let isAway = false;

beforeAll(async () => {
  example = await startExample({
    fault: (_method, path) =>
      isAway && /\/(repositor|documents|tasks|github)/.test(path)
        ? { kind: 'status', status: 502 }
        : undefined,
  });
});
afterAll(() => example?.close());

test('what cannot be read is not said to be missing, but once that it cannot, and one press reads all of it', async () => {
  const { page } = await example.open({ size: { width: 1440, height: 900 } });
  await page.locator('main').getByRole('tab').first().waitFor();
  const open = (address: string) =>
    page.evaluate((next) => {
      window.location.hash = next;
    }, `/${address}`);
  const alerts = page.getByRole('alert').filter({ visible: true });
  isAway = true;
  await page.getByRole('button', { name: 'Harbor Bakery', exact: true }).click();
  await open('website-settings?section=repositories');
  await expect.poll(() => alerts.count()).toBe(1);
  expect(await page.getByText('Not chosen').count()).toBe(0);
  await open('actions');
  await page.getByRole('tab', { name: 'Backlog', exact: true }).waitFor();
  await expect.poll(() => alerts.count()).toBe(1);

  await open('website-settings?section=repositories');
  const tryAgain = alerts.getByRole('button', { name: 'Try again' });
  await tryAgain.waitFor();
  isAway = false;
  await tryAgain.click();
  await page.getByText('Not chosen').waitFor();
  await page.getByRole('button', { name: 'architecture.md' }).waitFor();
  await expect.poll(() => alerts.count()).toBe(0);
});
