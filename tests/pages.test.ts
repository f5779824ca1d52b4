import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type Example, startExample } from './support/window.ts';

let example: Example;
let page: Page;
beforeAll(async () => {
  example = await startExample();
  ({ page } = await example.open({ size: { width: 1240, height: 560 } }));
});
afterAll(() => example?.close());

const press = (name: string) => page.getByRole('button', { name, exact: true }).click();
const openTab = (name: string) => page.getByRole('tab', { name, exact: true }).click();

test('the settings of another website show nothing of the former one, and begin at their top', async () => {
  await press('Settings for North Trail Outfitters');
  await openTab('Study');
  const study = page.getByRole('region', { name: 'Website study' });
  await study.waitFor();
  await press('Settings for Pinewood Dental');
  await page.getByRole('region', { name: 'Website facts' }).waitFor();
  expect(await study.count()).toBe(0);

  await openTab('Connections');
  const other = page.getByRole('button', { name: 'Open Pinewood Dental staging settings' });
  await other.scrollIntoViewIfNeeded();
  const top = () => page.locator('.page-scroller').evaluate((it) => it.scrollTop);
  expect(await top()).toBeGreaterThan(0);
  await other.click();
  await page
    .getByRole('main')
    .getByRole('heading', { name: 'Pinewood Dental staging', exact: true })
    .waitFor();
  expect(await top()).toBe(0);
});
