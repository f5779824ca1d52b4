import { spawnSync } from 'node:child_process';
import { fileURLToPath } from 'node:url';
import { expect, onTestFinished, test } from 'vitest';
import { startSignedIn } from './support/signed-in-app.ts';

test('the page loads itself again, and comes back when its process dies', async () => {
  const { app, stop } = await startSignedIn();
  onTestFinished(stop);
  const loaded = app.page.waitForEvent('domcontentloaded');
  await app.page.evaluate(() => window.location.reload());
  await loaded;
  await app.page.getByText('Harbor Bakery').first().waitFor();
  const session = await app.page.context().newCDPSession(app.page);
  void session.send('Page.crash').catch(() => {});
  await app.rejoin();
  await app.page.getByText('Harbor Bakery').first().waitFor();
});

test('everything in the window is made larger and smaller by keyboard', async () => {
  const { app, stop } = await startSignedIn();
  onTestFinished(stop);
  const width = () => app.page.evaluate(() => window.innerWidth);
  const first = await width();
  const after = async (key: string) => {
    await app.page.keyboard.press(`Control+${key}`);
    return expect.poll(width);
  };
  // Most keyboards have the plus sign above the equals sign.
  await (await after('=')).toBeLessThan(first);
  const larger = await width();
  await (await after('Shift++')).toBeLessThan(larger);
  await (await after('-')).toBe(larger);
  await (await after('0')).toBe(first);
});

test('the menu at the pointer speaks the person’s language', async () => {
  const { app, stop } = await startSignedIn();
  onTestFinished(stop);
  await app.page.keyboard.press('Control+k');
  const field = app.page.getByRole('combobox').first();
  const rowsAfter = async (language: string) => {
    await app.page.evaluate((next) => window.trellane?.interfaceLanguage(next), language);
    await field.click({ button: 'right' });
    const rows = await app.page.getByRole('button', { name: /^(Paste|Вставити)$/ }).textContent();
    await app.page.keyboard.press('Escape');
    return rows;
  };
  expect(await rowsAfter('uk')).toBe('Вставити');
  expect(await rowsAfter('en')).toBe('Paste');
});

test('a relative profile folder stops the start', () => {
  const dist = fileURLToPath(new URL('../dist/', import.meta.url));
  const start = spawnSync(process.execPath, [`${dist}main/index.js`, '--user-data-dir=here'], {
    encoding: 'utf8',
    timeout: 60_000,
  });
  expect(start.stderr).toContain('Invalid profile directory');
  expect(start.status).toBe(1);
});
