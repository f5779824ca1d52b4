/*
 * Checks how the outbox posts, keeps and repeats messages to support, using real files in a
 * temporary folder and a fake post. scene() builds an outbox whose person and answers the tests
 * can change at any time. Nothing here waits for real time: a test moves the clock and calls
 * reconcile itself, which sends what is due for the person who is signed in.
 */
import { randomUUID } from 'node:crypto';
import { mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { CloudRequestError } from '../../base/errors/index.ts';
import { SupportOutbox } from './outbox.ts';

// Only the date is faked. Real timers and file access go on, so awaiting the outbox does not hang.
beforeEach(() => void vi.useFakeTimers({ toFake: ['Date'] }));
afterEach(() => void vi.useRealTimers());

const sent = { status: 'sent', reference: 'R1' };

function scene() {
  const root = join(mkdtempSync(join(tmpdir(), 'outbox-')), 'support');
  const person = { id: 'u1' as string | undefined };
  const post = vi.fn<(path: string, body: unknown) => Promise<unknown>>(async () => sent);
  const outbox = new SupportOutbox({
    root,
    secrets: {
      encryptString: (text) => Buffer.from(text).reverse(),
      decryptString: (sealed) => Buffer.from(sealed).reverse().toString(),
    },
    usable: () => true,
    supportActor: () => person.id,
    post,
  });
  // The names are relative to the root, so one with a slash lies in a subfolder; the subfolders
  // themselves are left out.
  const files = () =>
    readdirSync(root, { recursive: true, encoding: 'utf8' })
      .filter((name) => name.includes('/'))
      .map((name) => join(root, name));
  const list = async () =>
    (await outbox.status()).map(({ status, reference }) => [status, reference]);
  return { outbox, post, person, files, list };
}

const draft = (requestId: string = randomUUID(), message = 'Secret words') => ({
  path: '/api/support',
  method: 'POST',
  body: { requestId, message },
});

test('a message that is pressed twice, or again after its answer, is posted once', async () => {
  const { outbox, post, files } = scene();
  const message = draft();
  // The second press comes before the first has its answer, and both get the answer of one post.
  expect(await Promise.all([outbox.submit(message), outbox.submit(message)])).toEqual([sent, sent]);
  expect(await outbox.submit(message)).toEqual(sent);
  expect(post).toHaveBeenCalledExactlyOnceWith('/api/support', message.body);
  // The same request id with other words gives another fingerprint, so it counts neither as a
  // repeat nor as a new message.
  const changed = draft(message.body.requestId, 'Other words');
  await expect(outbox.submit(changed)).rejects.toThrow('This submission changed.');
  const [file = ''] = files();
  // Reversing opens the file. Once a message is sent, its words are no longer kept.
  expect(Buffer.from(readFileSync(file)).reverse().toString()).not.toContain('words');
});

const gone = (status: number, reference?: string, wait?: number) =>
  new CloudRequestError('No.', status, reference, wait);
// The last column is how many seconds must pass before the next try, 0 for none. A wait of 120,000
// ms from the cloud is kept as 120 seconds, while one of 5,000 ms is raised to 15.
test.each([
  ['no connection', new TypeError('fetch failed'), 'pending', 15],
  ['a full queue', gone(429, undefined, 120_000), 'pending', 120],
  ['a short pause', gone(503, undefined, 5000), 'pending', 15],
  ['a lost session', gone(401), 'pending', 15],
  ['a refusal', gone(404), 'rejected', 0],
  ['a failure with a record', gone(422, 'F1'), 'unknown', 0],
])('after %s a message is as it should be', async (_, error, status, seconds) => {
  const { outbox, post, list } = scene();
  post.mockRejectedValueOnce(error);
  const answer = outbox.submit(draft());
  // A message that will be tried again answers as pending; otherwise the very error of the post
  // reaches the caller.
  if (status === 'pending') expect(await answer).toEqual({ status });
  else await expect(answer).rejects.toBe(error);
  expect(await list()).toEqual([
    [status, (error instanceof CloudRequestError && error.reference) || undefined],
  ]);
  // One millisecond before the next try is due nothing may be posted; the millisecond added below
  // makes it due. With 0 seconds the clock ends up where it began, and still nothing is posted.
  vi.setSystemTime(Date.now() + seconds * 1000 - 1);
  await outbox.reconcile();
  expect(post).toHaveBeenCalledTimes(1);
  vi.setSystemTime(Date.now() + 1);
  await outbox.reconcile();
  expect(post).toHaveBeenCalledTimes(seconds ? 2 : 1);
});

test('a refused message is there for its person to change, and for nobody else', async () => {
  const { outbox, post, person } = scene();
  const message = draft();
  post.mockRejectedValueOnce(new TypeError('fetch failed'));
  await outbox.submit(message);
  vi.setSystemTime(Date.now() + 15_000);
  // This refusal comes during reconcile, when no caller is waiting for it, so the message and the
  // reason are kept for the person to fetch.
  post.mockRejectedValueOnce(new CloudRequestError('Enter a whole address.', 400));
  await outbox.reconcile();
  expect(await outbox.status()).toMatchObject([{ status: 'rejected', isKept: true }]);
  const { requestId } = message.body;
  const kept = { message: message.body, reason: 'Enter a whole address.' };
  expect(await outbox.refused(requestId)).toEqual(kept);
  person.id = 'u2';
  await expect(outbox.refused(requestId)).rejects.toThrow('no longer');
});

test('messages wait for their own person', async () => {
  const { outbox, post, person, list } = scene();
  post.mockRejectedValueOnce(new TypeError('fetch failed'));
  await outbox.submit(draft());
  vi.setSystemTime(Date.now() + 15_000);
  for (const other of ['u2', undefined]) {
    person.id = other;
    expect(await list()).toEqual([]);
    // The message is due by now, but it must not go out under another person or under nobody.
    await outbox.reconcile();
  }
  expect(post).toHaveBeenCalledOnce();
  await expect(outbox.submit(draft())).rejects.toThrow('Sign in to send this report.');
  person.id = 'u1';
  await outbox.reconcile();
  expect(await list()).toEqual([['sent', 'R1']]);
});

test('a file that cannot be read stops neither the other messages nor its own', async () => {
  const { outbox, post, files, list } = scene();
  const broken = draft();
  post.mockRejectedValue(new TypeError('fetch failed'));
  await outbox.submit(broken);
  // This text does not open as a record of the outbox.
  writeFileSync(files()[0] ?? '', 'nothing');
  await outbox.submit(draft());
  // Only the second message is listed; the broken file is passed over without an error.
  expect(await list()).toEqual([['pending', undefined]]);
  post.mockResolvedValue(sent);
  // Nothing readable is left of the first try, so the same message is taken as new and posted.
  expect(await outbox.submit(broken)).toEqual(sent);
  vi.setSystemTime(Date.now() + 15_000);
  await outbox.reconcile();
  expect(await list()).toEqual([['sent', 'R1']]);
});

test('with eight messages waiting the ninth goes straight to the cloud, and few finished ones are kept', async () => {
  const { outbox, post, list } = scene();
  // One more than is kept: of 21 finished messages 20 are listed.
  for (let count = 0; count < 21; count++) await outbox.submit(draft());
  expect(await list()).toHaveLength(20);
  post.mockRejectedValue(new TypeError('fetch failed'));
  for (let count = 0; count < 8; count++) await outbox.submit(draft());
  // There is no room to let it wait, so its failure reaches the caller instead of the answer
  // "pending".
  await expect(outbox.submit(draft())).rejects.toThrow('fetch failed');
  expect((await list()).filter(([status]) => status === 'pending')).toHaveLength(8);
});

test('a problem report is the same one with newer diagnostics, until its text changes', async () => {
  const { outbox, post } = scene();
  const path = `/api/support/chats/${randomUUID()}/reports/${randomUUID()}/send`;
  const send = (version: string, diagnostics: object) =>
    outbox.submit({ path, method: 'POST', body: { version, diagnostics } });
  // Only the version counts as what the person agreed to, so the second send, with other
  // diagnostics, gets the first answer without a post. Version "b" under the same report id is a
  // conflict.
  await send('a', { at: 1 });
  expect(await send('a', { at: 2 })).toEqual(sent);
  expect(post).toHaveBeenCalledOnce();
  await expect(send('b', { at: 2 })).rejects.toMatchObject({ status: 409 });
});

test('a problem report that was refused goes out when its person sends it again, and not by itself', async () => {
  const { outbox, post, list } = scene();
  const path = `/api/support/chats/${randomUUID()}/reports/${randomUUID()}/send`;
  const send = (at: number) =>
    outbox.submit({ path, method: 'POST', body: { version: 'a', diagnostics: { at } } });
  post.mockRejectedValueOnce(new CloudRequestError('This service sends no mail.', 400));
  await expect(send(1)).rejects.toThrow('sends no mail');
  // A refused report is finished as far as reconcile is concerned.
  await outbox.reconcile();
  expect(post).toHaveBeenCalledOnce();
  // The version is the same, so this is still the same report, but the refusal does not block it:
  // it is posted with the newer diagnostics, and its one entry turns to sent.
  expect(await send(2)).toEqual(sent);
  expect(post).toHaveBeenLastCalledWith(path, { version: 'a', diagnostics: { at: 2 } });
  expect(await list()).toEqual([['sent', 'R1']]);
});
