import { afterAll, beforeAll, expect, test } from 'vitest';
import { startedOnce } from './support/app.ts';
import { startSignedIn } from './support/signed-in-app.ts';

let started: Awaited<ReturnType<typeof startSignedIn>>;
beforeAll(async () => {
  started = await startSignedIn(startedOnce);
});
afterAll(() => started?.stop());

test('a document as long as an agent’s keeps its history when it is moved, and is brought back in its new place', async () => {
  const { page } = started.app;
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  const dialog = page.getByRole('dialog');
  await button('Harbor Bakery').first().click();
  await button('New context document').click();
  await page.getByLabel('Folder and filename').fill('long/first.md');
  await page.getByLabel('Title', { exact: true }).fill('Long');
  const first = `${'First version. '.repeat(15_000)}\n\nThe end.`;
  await page.getByLabel('Content', { exact: true }).fill(first);
  await button('Save document').click();
  await dialog.waitFor({ state: 'detached' });
  await button('Edit or move').click();
  await page.getByLabel('Folder and filename').fill('long/second.md');
  await page.getByLabel('Content', { exact: true }).fill('Second version.');
  await button('Save document').click();
  await dialog.waitFor({ state: 'detached' });

  await button('History').click();
  await dialog.getByText('Add long/first.md').click();
  const shown = dialog.locator('pre', { hasText: 'First version.' });
  expect(await shown.textContent()).toBe(first);
  await dialog.getByRole('button', { name: 'Restore this file' }).click();
  await button('Restore file').click();
  const saved = () =>
    started.cloud.database
      .selectFrom('documents')
      .select('path')
      .where('content', 'like', 'First version.%')
      .execute();
  await expect.poll(saved).toEqual([{ path: 'long/second.md' }]);
});
