import { afterAll, beforeAll, expect, test } from 'vitest';
import { placeExampleRepositories } from '../cloud/seed/index.ts';
import { startedOnce } from './support/app.ts';
import { colleagueSaves } from './support/colleague.ts';
import { startSignedIn } from './support/signed-in-app.ts';

let started: Awaited<ReturnType<typeof startSignedIn>>;
let isOffline = false;
let isRefused = false;
beforeAll(async () => {
  started = await startSignedIn(startedOnce, {
    fault: (_, path) =>
      isOffline
        ? { kind: 'half-json' }
        : isRefused && path.endsWith('/repositories/context')
          ? { kind: 'status', status: 403 }
          : undefined,
  });
  await placeExampleRepositories(started.cloud);
});
afterAll(() => started?.stop());

test('a colleague’s change appears in an open document, and can be compared offline', async () => {
  const { page } = started.app;
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  await button('Harbor Bakery').click();
  await button('architecture.md').click();
  await page.getByText('Name the parts that answer a visitor').waitFor();

  await colleagueSaves(started, 'architecture.md', '# Rebuilt\n\nOne server, one database.\n');
  await button('Refresh website context').click();
  await page.getByText('One server, one database.').waitFor();

  isOffline = true;
  await button('History').click();
  await page.getByRole('button', { name: /Start from the website template/ }).click();
  await page.getByText('This file differs from the current version.').waitFor();
  const versions = page.locator('.file-text');
  expect(await versions.first().textContent()).toContain('Name the parts');
  expect(await versions.last().textContent()).toContain('One server');
  isOffline = false;
  await button('Close').first().click();
});

test('a document is written, found by its words, changed and brought back', async () => {
  const { page } = started.app;
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  await button('New context document').click();
  await page.getByLabel('Folder and filename').fill('notes/свята.md');
  await page.getByLabel('Title', { exact: true }).fill('Holidays');
  await page.getByLabel('Content', { exact: true }).fill('Closed on Tuesday.');
  await button('Save document').click();
  // Said at once, and nothing typed is lost.
  const refused = page.getByRole('dialog').getByRole('alert');
  await refused.waitFor();
  await page.getByLabel('Folder and filename').fill('notes/holidays.md');
  await button('Save document').click();
  await page.getByText('Closed on Tuesday.').waitFor();
  const content = page.getByLabel('Content', { exact: true });
  await button('Edit or move').click();
  await content.fill('Closed on Friday.');
  await page.keyboard.press('Escape');
  await button('Edit or move').click();
  expect(await content.inputValue()).toBe('Closed on Friday.');
  await button('Save document').click();
  await page.getByText('Closed on Friday.').waitFor();

  await page.getByLabel('Search project').fill('closed on FRI');
  await page.getByRole('button', { name: /holidays\.md/ }).waitFor();
});

test('what a colleague and a person write in one document at once is all there', async () => {
  const { page } = started.app;
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  await button('Edit or move').click();
  const content = page.getByLabel('Content', { exact: true });
  await content.fill('Closed on Friday.\n\nBread: 4\n');
  await button('Save document').click();
  await page.getByText('Bread: 4', { exact: true }).waitFor();
  await button('Edit or move').click();
  await content.fill('Closed on Friday.\n\nBread: 5\n');
  await colleagueSaves(started, 'notes/holidays.md', 'Closed on Monday.\n\nBread: 4\n');
  await button('Save document').click();
  await page.getByText('Bread: 5', { exact: true }).waitFor();
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  await page.getByText('Closed on Monday.').waitFor();
});

test('what a colleague saves while a document is edited is not written over', async () => {
  const { page } = started.app;
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  await button('Edit or move').click();
  await page.getByLabel('Content', { exact: true }).fill('Closed in July.');
  const changed = await colleagueSaves(started, 'notes/holidays.md', 'Closed in August.');
  // As when the copy on this computer is next brought up to date.
  await page.evaluate(
    (place) =>
      window.trellane?.repository({ scope: { ...place, kind: 'context' }, action: 'refresh' }),
    changed,
  );
  await page.getByText('Closed in August.').waitFor({ state: 'attached' });
  await button('Save document').click();
  await page
    .getByRole('dialog')
    .getByText(/was changed elsewhere/)
    .waitFor();
  await button('Replace it with mine').waitFor();
  expect(await page.getByLabel('Content', { exact: true }).inputValue()).toBe('Closed in July.');
  await page.keyboard.press('Escape');
  await page.getByText('Closed in August.').waitFor();
});

test('a file is saved also when a colleague has saved another one meanwhile', async () => {
  const { page } = started.app;
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  const place = await colleagueSaves(started, 'architecture.md', 'One server.');
  const savesPrices = (prices: string) =>
    page.evaluate(
      async ({ orgId, siteId, prices }) => {
        const repository = `/api/workspaces/${orgId}/sites/${siteId}/repositories/context`;
        const newest = (await window.trellane?.api({ path: repository })) as { head: string };
        const file = { path: 'prices.txt', executable: false, data: btoa(prices) };
        const save = { expectedHead: newest.head, message: 'Prices', files: [file] };
        const body = { ...save, operationId: crypto.randomUUID() };
        await window.trellane?.api({ path: `${repository}/files`, method: 'POST', body });
      },
      { ...place, prices },
    );
  await savesPrices('Bread 4');
  await page.getByLabel('Search project').fill('');
  await button('Refresh website context').click();
  await button('prices.txt').click();
  await button('Edit').click();
  await page.getByLabel('File content').fill('Bread 5');
  expect(await button('Edit').isDisabled()).toBe(true);
  await colleagueSaves(started, 'architecture.md', 'Two servers.');
  await button('Save').click();
  await page.getByText('Bread 5').waitFor();
  await page.getByText('Saved in a new commit.').waitFor();

  // Where it was this one, the person decides.
  await button('Edit').click();
  await page.getByLabel('File content').fill('Bread 6');
  await savesPrices('Bread 7');
  await button('Save').click();
  await button('Replace it with mine').click();
  expect(await page.getByLabel('File content').inputValue()).toBe('Bread 6');
  await button('Save').click();
  await page.getByText('Saved in a new commit.').waitFor();
  await page.getByText('Bread 6').waitFor();
});

test('a context that was refused for a while is there again after a retry', async () => {
  const { page } = started.app;
  const retry = page.getByRole('button', { name: /^(Retry|Try again)/ });
  await page.getByLabel('Search project').fill('');
  isRefused = true;
  await page.getByRole('button', { name: 'Refresh website context' }).click();
  await retry.first().waitFor();
  isRefused = false;
  await retry.first().click();
  await page.getByRole('button', { name: 'architecture.md', exact: true }).waitFor();
  await retry.first().waitFor({ state: 'detached' });
});

test('one press brings the website’s own files, which are searched by their words', async () => {
  const { page } = started.app;
  await page.getByLabel('Search project').fill('');
  await page.getByRole('tab', { name: 'Website files' }).click();
  await page.getByRole('button', { name: 'Get the files on this computer' }).click();
  await page.getByRole('button', { name: 'theme.json' }).waitFor();
  await page.getByLabel('Search project').fill('border-LEFT');
  await page.getByRole('button', { name: /style\.css.*\.notice/ }).click();
  await page.getByRole('dialog').getByText('Theme Name: Harbor').waitFor();
});
