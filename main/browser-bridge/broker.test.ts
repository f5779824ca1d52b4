/*
 * Tests the broker alone, over a real socket in a new folder for each test. A peer greets and is
 * admitted or dropped; once admitted, it gets a ready notice as message 0, and the broker's
 * requests follow from number 1. Tests answer requests by that number, which also lets them reply
 * late, out of order or wrongly. Where time matters, only the timeout functions are faked, so the
 * socket itself goes on working.
 */
import { chmodSync, mkdtempSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { BrowserBroker } from './broker.ts';
import { startProgram } from './test-program.ts';

const STORE = 'a'.repeat(32);
const PREVIEW = 'b'.repeat(32);
const scope = { runId: 'run', orgId: 'org', hostingId: 'hosting' };
const hello = { version: 1, type: 'hello', extensionId: STORE, extensionVersion: '0.1.11' };

let broker: BrowserBroker;
let path: string;
/**
 * Ids must be 32 letters from a to p, or the constructor throws. Waiting for an extension gives up
 * after 300 ms, which keeps the failing wait short.
 */
const brokerAt = (place: string) => new BrowserBroker(place, STORE, 300, [STORE, PREVIEW]);
beforeEach(async () => {
  path = join(mkdtempSync(join(tmpdir(), 'bridge-')), 'inner/trellane.sock');
  broker = brokerAt(path);
  await broker.start();
});
afterEach(async () => {
  // Comes first, so that a test that fails under the fake clock does not leave it to the next one.
  vi.useRealTimers();
  await broker.close();
});

const program = (...greeting: object[]) => startProgram(path, ...greeting);
const admitted = async (greeting: object = hello) => {
  const peer = program(greeting);
  await expect.poll(() => peer.seen).toEqual([{ version: 1, type: 'ready' }]);
  return peer;
};

test.each([
  ['protocol-mismatch', { ...hello, version: 2 }],
  ['protocol-mismatch', { ...hello, type: 'reply' }],
  ['extension-mismatch', { ...hello, extensionId: 'c'.repeat(32) }],
])('%s: no proper greeting, no connection', async (code, greeting) => {
  // The second message travels right behind the refused greeting. If it were still read, it would
  // be judged as a greeting without a type, and the extension mismatch would turn into a protocol
  // mismatch.
  const stranger = program(greeting, { version: 1, id: '1', scope, ok: true });
  await stranger.closed;
  expect([stranger.seen, broker.ready, broker.diagnostic]).toEqual([[], false, code]);
  expect(broker.problem).toBeDefined();
  await admitted({ ...hello, extensionId: PREVIEW, extensionVersion: '0.1.10' });
  expect([broker.diagnostic, broker.connectedExtensionVersion]).toEqual(['ready', '0.1.10']);
});

test('a program that stays silent is let go after five seconds', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const silent = program();
  // The broker sets its limit only when it accepts the socket. Moving the clock before that would
  // leave the silent peer connected.
  while (!vi.getTimerCount()) await new Promise((resolve) => setImmediate(resolve));
  vi.advanceTimersByTime(5000);
  vi.useRealTimers();
  await silent.closed;
  expect(broker.diagnostic).toBe('hello-timeout');
  await expect(broker.waitForBrowser(new AbortController().signal)).rejects.toMatchObject({
    message: expect.stringContaining('did not complete its handshake'),
    failure: 'not-connected',
    op: 'connect',
  });
});

test('the store’s extension takes over from a preview, but only between two runs', async () => {
  const preview = await admitted({ ...hello, extensionId: PREVIEW });
  // The request counts as pending at once, which keeps the store's extension out. After the answer
  // the active run does so, until its finish is answered.
  const begun = broker.request(scope, 'begin');
  await program(hello).closed;
  await preview.answer(1, { ok: true });
  await begun;
  await program(hello).closed;

  const finished = broker.request(scope, 'finish');
  await preview.answer(2, { ok: true });
  await finished;
  const store = await admitted();
  await preview.closed;
  // Once the store's extension is in, neither a second one nor a preview may replace it.
  for (const extensionId of [STORE, PREVIEW]) await program({ ...hello, extensionId }).closed;
  expect([broker.diagnostic, store.socket.destroyed]).toEqual(['ready', false]);
});

test('a reply counts by the request that it names', async () => {
  const peer = await admitted();
  const first = broker.request(scope, 'inspect', { target: 'example.com' });
  await expect.poll(() => peer.seen.length).toBe(2);
  expect(Object.keys(peer.seen[1] ?? {})).toEqual(['version', 'id', 'scope', 'op', 'target']);
  const second = broker.request(scope, 'inspect');
  await peer.answer(2, { ok: true, result: 2 });
  expect(await second).toBe(2);
  await peer.answer(1, { ok: true, result: 1 });
  expect(await first).toBe(1);

  // Only the boolean true counts, so the text "true" means a refusal that is not retryable.
  // Numbers 1 and 2 were the requests above.
  for (const [number, fields, retryable] of [
    [3, { ok: 'true', retryable: 'true' }, false],
    [4, { ok: false, retryable: true }, true],
  ] as const) {
    const refused = expect(broker.request(scope, 'inspect')).rejects.toMatchObject({
      failure: 'refused',
      retryable,
    });
    await peer.answer(number, fields);
    await refused;
  }
  // The text alone fills the 262,144 bytes of a message, so the JSON around it goes over the limit
  // and nothing is sent.
  await expect(broker.request(scope, 'inspect', { text: 'x'.repeat(262_144) })).rejects.toThrow(
    'Invalid browser request',
  );
});

test.each([
  ['another id', { id: 'other' }],
  ['another version', { version: 2 }],
  ['the scope in another order', { scope: { orgId: 'org', runId: 'run', hostingId: 'hosting' } }],
])('a reply with %s ends the connection and all its requests', async (_, fields) => {
  const peer = await admitted();
  const requests = ['inspect', 'page-observe'].map((op) => broker.request(scope, op));
  // The catches are attached before the bad reply, as it rejects both requests, not just the one
  // it answers.
  const failures = Promise.all(requests.map((request) => request.catch((error) => error)));
  await peer.answer(1, { ok: true, ...fields });
  expect(await failures).toMatchObject([
    { failure: 'closed', op: 'inspect' },
    { failure: 'closed', op: 'page-observe' },
  ]);
  await expect(broker.request(scope, 'inspect')).rejects.toMatchObject({
    failure: 'not-connected',
  });
  await admitted();
});

test('a request without a reply ends the connection after its time', async () => {
  const peer = await admitted();
  const lost = vi.fn();
  broker.onDisconnected(lost);
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const install = broker.request(scope, 'cpanel-install').catch((error) => error);
  // The install is 124 seconds old at the end and still within its own limit, while the inspect
  // runs out within its 20. Its timeout drops the connection, so the install fails as closed.
  vi.advanceTimersByTime(104_000);
  const inspect = broker.request(scope, 'inspect').catch((error) => error);
  vi.advanceTimersByTime(20_000);
  vi.useRealTimers();
  expect([await inspect, await install]).toMatchObject([
    { failure: 'timeout' },
    { failure: 'closed' },
  ]);
  await peer.closed;
  expect(lost).toHaveBeenCalledOnce();
});

test('whoever waits for the extension learns when it comes', async () => {
  const stopping = new AbortController();
  const stopped = expect(broker.waitForBrowser(stopping.signal)).rejects.toThrow(
    'Connection stopped',
  );
  stopping.abort();
  await stopped;
  const waiting = broker.waitForBrowser(new AbortController().signal);
  await admitted();
  await waiting;
  // No further connection comes here, so this wait must see that the extension is already there.
  await broker.waitForBrowser(new AbortController().signal);
});

test('the socket is the person’s own, and of one app', async () => {
  expect([statSync(join(path, '..')).mode & 0o777, statSync(path).mode & 0o777]).toEqual([
    0o700, 0o600,
  ]);
  await expect(brokerAt(path).start()).rejects.toThrow(
    'Brightfen browser bridge is already running',
  );
  const file = join(path, '../file');
  writeFileSync(file, '');
  // With the same mode as a real socket, the file can be refused only for its type.
  chmodSync(file, 0o600);
  await expect(brokerAt(file).start()).rejects.toThrow('Unsafe bridge path');
});
