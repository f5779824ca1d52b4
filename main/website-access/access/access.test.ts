/*
 * Checks that a website access goes back to the cloud after a close, a failed opening, a lost
 * grant, an outage or a restart. Each test starts one or more apps on a temporary folder, lets a
 * replaceable function play the cloud, and moves a fake clock to reach renewals and retries. It
 * then compares the requests sent with the note files left on disk.
 */
import { cpSync, mkdtempSync, readdirSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { CloudRequestError } from '../../base/errors/index.ts';
import type { CloudCall } from '../../cloud/call/index.ts';
import { signedIn } from '../../test-session.ts';
import { createWebsiteAccesses } from './index.ts';

let folder = '';
let requests: string[] = [];
let answer: (request: string) => unknown;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'person-'));
  requests = [];
  answer = () => ({ id: 'run' });
  // Only these timers are faked, while files are really written and read. That is why the tests
  // wait for notes instead of expecting them at once.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'] });
});
afterEach(() => void vi.useRealTimers());
const noted = () => readdirSync(join(folder, 'accesses'));

/** The app on this computer; each is a start of its own. */
function app() {
  const relays: AbortSignal[] = [];
  // Fixed at the start, so that an earlier app keeps its folder when a test switches to another.
  const own = folder;
  const { session, account } = signedIn(async (path, method) => {
    const request = `${method} ${path.split('/').at(-1)}`;
    requests.push(request);
    return answer(request);
  });
  const accesses = createWebsiteAccesses({
    session: account.session,
    personalFolder: () => own,
    async startRelay({ signal }) {
      relays.push(signal);
      return { config: '', close() {} };
    },
  });
  const stop = new AbortController();
  const lost = vi.fn();
  const open = (ask = (api: CloudCall) => api('/open', 'POST')) =>
    accesses.open({
      person: session,
      orgId: 'org',
      ask,
      signal: stop.signal,
      lost,
    });
  return { ...accesses, open, account, relays, stop, lost };
}

test('an access ends with its work, with its commands, and goes back once', async () => {
  const { open, relays, stop, account } = app();
  const access = await open();
  await access.startSsh({ cwd: '/work' });
  await vi.waitFor(() => expect(noted()).toEqual(['run.json']));
  await vi.advanceTimersByTimeAsync(60_000);
  account.leave();
  stop.abort();
  expect(relays[0]?.aborted).toBe(true);
  // The abort has already begun the return, and this waits for that same one, so a single DELETE
  // is sent.
  await access.close();
  await vi.advanceTimersByTimeAsync(120_000);
  expect(requests).toEqual(['POST open', 'POST renew', 'DELETE run']);
  expect(noted()).toEqual([]);
});

test('what was granted goes back also when nothing can be made of it', async () => {
  const opening = app().open(async (api) => {
    await api('/open', 'POST');
    throw new Error('It is another website.');
  });
  await expect(opening).rejects.toThrow('It is another website.');
  // The opening fails without waiting for the return, so the DELETE may come after the error.
  await vi.waitFor(() => expect(requests).toEqual(['POST open', 'DELETE run']));
});

test('one that the cloud takes away ends with its reason', async () => {
  const { open, lost, relays } = app();
  await (await open()).startSsh({ cwd: '/work' });
  answer = () => {
    throw new CloudRequestError('Your access has ended.', 403);
  };
  // The first renewal falls due here and meets the 403.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(lost).toHaveBeenCalledExactlyOnceWith(expect.stringContaining('Your access has ended.'));
  expect(relays[0]?.aborted).toBe(true);
});

test('the cloud has it back also after it was away, and after a sudden end of the app', async () => {
  const first = app();
  const access = await first.open();
  await vi.waitFor(() => expect(noted()).toEqual(['run.json']));
  answer = () => {
    throw new CloudRequestError('Not now.', 503);
  };
  await access.close();
  answer = () => ({});
  // The failed return is tried again after the first pause of 5000 ms.
  await vi.advanceTimersByTimeAsync(5000);
  await vi.waitFor(() => expect(noted()).toEqual([]));

  answer = () => ({ id: 'other' });
  // Never closed, so its note stays as after a sudden end.
  await app().open();
  await vi.waitFor(() => expect(noted()).toEqual(['other.json']));
  requests = [];
  // A command that its agent has begun still runs there.
  answer = () => ({ ended: requests.length > 1 });
  const next = app();
  next.returnLeft();
  // The same session has been served already, so this sends no second request.
  next.returnLeft();
  await vi.waitFor(() => expect(requests).toEqual(['POST leave']));
  // The clock may move only once the retry has set its timer, or the retry would start counting
  // too late.
  await vi.waitFor(() => expect(vi.getTimerCount()).toBeGreaterThan(1));
  await vi.advanceTimersByTimeAsync(10_000);
  await vi.waitFor(() => expect(noted()).toEqual([]));
  // At the first request the count is 1, so the cloud answers that it has not ended and the note
  // stays; at the second it is 2, and the note goes.
  expect(requests).toEqual(['POST leave', 'POST leave']);
});

test('a copied profile gives back no access that its twin may be working with', async () => {
  await app().open();
  await vi.waitFor(() => expect(noted()).toEqual(['run.json']));
  const twin = mkdtempSync(join(tmpdir(), 'copied-'));
  // The copied note still carries the number of the folder it was written in, which differs from
  // the twin's, so the twin passes over run.json and returns only own.json.
  cpSync(folder, twin, { recursive: true });
  folder = twin;
  answer = () => ({ id: 'own' });
  await app().open();
  await vi.waitFor(() => expect(noted()).toEqual(['own.json', 'run.json']));
  requests = [];
  answer = () => ({ ended: true });
  app().returnLeft();
  await vi.waitFor(() => expect(noted()).toEqual(['run.json']));
  expect(requests).toEqual(['POST leave']);
});
