import { randomBytes } from 'node:crypto';
import { existsSync, readdirSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, test } from 'vitest';
import type { Fault } from '../cloud/http/faults.ts';
import { startApp } from './support/app.ts';
import { hasKeyring, startKeyring } from './support/keyring.ts';
import { startSignedIn } from './support/signed-in-app.ts';

const WORDS = 'The harbour lights went out';
const files = [
  { name: 'screen.png', mimeType: 'image/png', buffer: randomBytes(2 * 1024 * 1024) },
  { name: 'photo.jpg', mimeType: 'image/jpeg', buffer: randomBytes(1024 * 1024) },
  { name: 'нотатки.txt', mimeType: 'text/plain', buffer: Buffer.from('Рядок\r\n') },
];

const closing: (() => Promise<unknown>)[] = [];
afterEach(async () => {
  for (const close of closing.splice(0).reverse()) await close();
});

type Page = Awaited<ReturnType<typeof startApp>>['page'];

const message = (page: Page) => page.getByLabel('Message', { exact: true });
async function openPage(page: Page) {
  await page.getByRole('button', { name: 'Choose workspace' }).click();
  await page.getByRole('menuitem', { name: 'Contact us' }).click();
}
async function openForm(page: Page) {
  await openPage(page);
  await message(page).fill(WORDS);
}

/** Every file of a folder in which some bytes can be read. */
const filesWith = (folder: string, bytes: string) =>
  readdirSync(folder, { recursive: true, encoding: 'utf8' })
    .map((name) => join(folder, name))
    .filter((file) => existsSync(file) && statSync(file).isFile())
    .filter((file) => readFileSync(file).includes(bytes));

test.runIf(hasKeyring)(
  'a message that was on its way when the app was killed arrives once and whole',
  async () => {
    const keyring = await startKeyring();
    closing.push(keyring.stop);
    let fault: Fault | undefined = { kind: 'late', milliseconds: 3000 };
    const { app, cloud } = await startSignedIn(keyring.environment, {
      fault: (method, path) => (method === 'POST' && path === '/api/support' ? fault : undefined),
    });
    closing.push(cloud.close);
    const { page, profile } = app;
    await openForm(page);
    await page.getByLabel('Attach files').setInputFiles(files);
    await page.getByText('нотатки.txt', { exact: true }).waitFor();
    await page.getByRole('button', { name: 'Send logs…' }).click();
    await page.getByRole('dialog').getByText('app-started').waitFor();
    await page.getByRole('button', { name: 'Attach these logs' }).click();
    const focused = () => page.evaluate(() => document.activeElement?.textContent);
    await expect.poll(focused).toBe('Review attached logs');
    await page.getByRole('button', { name: 'Send message' }).click();
    await page.getByRole('button', { name: 'Sending…' }).waitFor();
    const outbox = join(profile, 'support-outbox');
    const kept = () =>
      filesWith(outbox, '').filter((file) => !file.endsWith('.tmp') && statSync(file).size);
    await expect.poll(() => existsSync(outbox) && kept()).toHaveLength(1);
    app.process.kill('SIGKILL');
    expect(filesWith(profile, WORDS)).toEqual([]);
    expect(filesWith(outbox, 'requestId')).toEqual([]);

    fault = undefined;
    const again = await startApp({
      apiOrigin: cloud.origin,
      profile,
      environment: keyring.environment,
    });
    closing.push(again.stop);
    await expect.poll(() => cloud.mails.length).toBe(1);
    await openForm(again.page);
    await again.page.getByText('Received by support').waitFor();
    const [mail] = cloud.mails;
    expect(mail?.text).toBe(WORDS);
    const sent = mail?.attachments?.map(({ content }) => content) ?? [];
    expect(files.every(({ buffer }, index) => buffer.equals(sent[index] as Buffer))).toBe(true);
    expect(String(sent[3])).toContain('app-started');
    // The service may only now have got to the first one.
    await new Promise((resolve) => setTimeout(resolve, 3000));
    expect(cloud.mails).toHaveLength(1);
  },
  300_000,
);

test.runIf(hasKeyring)(
  'a message that is being written survives a reload and a kill, and nobody can read it on the disk',
  async () => {
    const keyring = await startKeyring();
    closing.push(keyring.stop);
    const { app, cloud } = await startSignedIn(keyring.environment);
    closing.push(cloud.close);
    await openForm(app.page);
    await app.page.getByLabel('Attach files').setInputFiles(files);
    const remove = (page: Page) => page.getByRole('button', { name: 'Remove нотатки.txt' });
    await remove(app.page).waitFor();
    await app.page.reload();
    await remove(app.page).waitFor();
    expect(await message(app.page).inputValue()).toBe(WORDS);
    app.process.kill('SIGKILL');
    // Until the browser has followed the app, files still vanish while they are read.
    for (const readable of [WORDS, 'нотатки.txt'])
      await expect.poll(() => filesWith(app.profile, readable)).toEqual([]);

    const again = await startApp({
      apiOrigin: cloud.origin,
      profile: app.profile,
      environment: keyring.environment,
    });
    closing.push(again.stop);
    await openPage(again.page);
    await remove(again.page).waitFor();
    expect(await message(again.page).inputValue()).toBe(WORDS);
    await again.page.getByRole('button', { name: 'Send message' }).click();
    await again.page.getByText('Support received your message').waitFor();
    await again.page.getByRole('button', { name: 'Send another message' }).click();
    await again.page.reload();
    await expect.poll(() => message(again.page).inputValue()).toBe('');
    expect(cloud.mails).toHaveLength(1);
  },
  300_000,
);

test.runIf(hasKeyring)(
  'a message that is refused after it was left to the app stands in the form again',
  async () => {
    const keyring = await startKeyring();
    closing.push(keyring.stop);
    let fault: Fault = { kind: 'status', status: 503 };
    const { cloud, app, stop } = await startSignedIn(keyring.environment, {
      fault: (method, path) => (method === 'POST' && path === '/api/support' ? fault : undefined),
    });
    closing.push(stop);
    const { page } = app;
    await openForm(page);
    const send = page.getByRole('button', { name: 'Send message' });
    const address = page.getByLabel('Your email');
    await address.fill('robin@studio');
    await send.click();
    await page.getByText('Enter a whole e-mail address').waitFor();
    await address.fill('robin@studio.example');
    await send.click();
    await page.getByText('Saved on this device.').waitFor();
    const error = 'A message takes at most 10,000 characters.';
    fault = { kind: 'status', status: 400, error };
    await page.getByText(error).waitFor({ timeout: 70_000 });
    expect(await message(page).inputValue()).toBe(WORDS);
    expect(await message(page).isDisabled()).toBe(false);
    expect(cloud.mails).toEqual([]);

    // Whoever writes something else loses none of the two.
    await message(page).fill('');
    await page.getByRole('button', { name: 'Change it and send it again' }).click();
    await expect.poll(() => message(page).inputValue()).toBe(WORDS);
  },
  300_000,
);

test('without a keyring a message goes straight to support, and can be tried again', async () => {
  let fault: Fault | undefined = { kind: 'lost' };
  const signedIn = await startSignedIn(
    { DBUS_SESSION_BUS_ADDRESS: '' },
    { fault: (_, path) => (path === '/api/support' ? fault : undefined) },
  );
  closing.push(signedIn.stop);
  const { app, cloud } = signedIn;
  await openForm(app.page);
  await app.page.getByRole('button', { name: 'Send message' }).click();
  await app.page.getByText('Your message stays here until you quit Trellane').waitFor();
  await app.page.reload();
  await expect.poll(() => message(app.page).inputValue()).toBe(WORDS);
  expect(await message(app.page).isDisabled()).toBe(true);
  fault = undefined;
  await app.page.getByRole('button', { name: 'Retry request' }).click();
  await app.page.getByText('Support received your message').waitFor();
  await app.page.keyboard.press('Tab');
  const next = app.page.getByRole('button', { name: 'Send another message' });
  expect(await next.evaluate((button) => button === document.activeElement)).toBe(true);
  expect(cloud.mails).toHaveLength(1);
  expect(filesWith(app.profile, WORDS)).toEqual([]);
  expect(existsSync(join(app.profile, 'support-outbox'))).toBe(false);
});
