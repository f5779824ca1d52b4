/*
 * Drives a real bridge through its socket in a throwaway home folder, with a test program speaking
 * as the extension. That peer's messages are counted from zero and begin with the broker's ready
 * notice, so the first run's begin is number 1. The bridge has to listen before the peer connects,
 * and an opening succeeds only once its begin is answered by number.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type BrowserBridge, carriedExtension, createBrowserBridge } from './index.ts';
import { startProgram } from './test-program.ts';

const extension = carriedExtension('http://localhost');
const { extensionId, version } = extension.release;
const scope = { runId: 'run', orgId: 'org', hostingId: 'hosting' };

let home: string;
let root: string;
let bridge: BrowserBridge;
beforeEach(() => {
  // Socket paths are limited to about a hundred bytes, so the home sits right under /tmp: 12 bytes
  // of home and 71 below it make 83. The deep home of a later test adds 41 and is refused.
  home = mkdtempSync('/tmp/h');
  root = join(home, 'Library/Application Support/Brightfen Browser Bridge Dev');
  bridge = createBrowserBridge({
    packaged: false,
    executable: "/Applications/Ann's.app/Trellane",
    hostScript: '/host.mjs',
    extension,
    home,
    browserFolder: join(home, 'browser'),
  });
});
afterEach(() => {
  bridge.close();
  rmSync(home, { recursive: true });
});

const connect = (extensionVersion = version) =>
  startProgram(join(root, 'trellane.sock'), {
    version: 1,
    type: 'hello',
    extensionId,
    extensionVersion,
  });
/**
 * The additional selection field shows whether anything but the three ids of a scope reaches the
 * extension.
 */
const open = (
  signal: AbortSignal,
  provider: Parameters<BrowserBridge['open']>[3] = 'siteground',
  onWaiting = vi.fn(),
) => bridge.open({ ...scope, selection: 1 } as typeof scope, signal, () => {}, provider, onWaiting);

test('the bridge starts once, and again after a failure', async () => {
  // A folder in the socket's place makes the first start fail. The bridge must forget that
  // attempt, or the next start would repeat its rejection.
  mkdirSync(join(root, 'trellane.sock'), { recursive: true });
  await expect(bridge.start()).rejects.toThrow('Unsafe bridge path');
  rmSync(join(root, 'trellane.sock'), { recursive: true });
  const [first, second] = await Promise.all([bridge.start(), bridge.start()]);
  expect(first).toBe(second);

  const launcher = join(root, 'native-host.sh');
  // The apostrophe in the app's path has to close the shell's quotes, stand escaped and open them
  // again, or the command would break there. The mask leaves only the permission bits.
  expect([statSync(launcher).mode & 0o777, readFileSync(launcher, 'utf8')]).toEqual([
    0o700,
    `#!/bin/sh\nexport ELECTRON_RUN_AS_NODE=1\nexec '/Applications/Ann'\\''s.app/Trellane' '/host.mjs' '${root}/trellane.sock' '${extensionId}' "$@"\n`,
  ]);
  const manifest = 'browser/NativeMessagingHosts/app.brightfen.browser_bridge.json';
  expect(JSON.parse(readFileSync(join(home, manifest), 'utf8'))).toMatchObject({
    path: launcher,
    allowed_origins: [`chrome-extension://${extensionId}/`],
  });
});

test('a home folder too deep for a socket is refused', async () => {
  const deep = createBrowserBridge({
    packaged: false,
    executable: '',
    hostScript: '',
    extension,
    home: join(home, 'x'.repeat(40)),
  });
  await expect(deep.start()).rejects.toThrow(
    'The browser bridge location is unsupported on this computer.',
  );
});

test('a session announces its run, and finishes it once', async () => {
  await bridge.start();
  const peer = connect();
  const onWaiting = vi.fn();
  const opened = open(new AbortController().signal, 'siteground', onWaiting);
  await peer.answer(1, { ok: true });
  const session = await opened;
  expect(peer.seen[1]).toMatchObject({ scope, op: 'begin', provider: 'siteground' });
  // The match above tolerates additional fields inside the scope; this comparison does not.
  expect(peer.seen[1]?.scope).toEqual(scope);
  expect(onWaiting).toHaveBeenLastCalledWith(false);
  expect(session.extensionVersion).toBe(version);

  // Both calls wait for one finish: exactly one message may follow the begin.
  const closed = [session.close(), session.close()];
  await peer.answer(2, { ok: true });
  await Promise.all(closed);
  expect(peer.seen.slice(2)).toMatchObject([{ op: 'finish' }]);
});

test.each([
  ['0.1.1', true],
  [version, false],
])('a hand-loaded extension of version %s is named as old: %s', async (loaded, isOld) => {
  const broker = await bridge.start();
  connect(loaded);
  await expect.poll(() => broker.ready).toBe(true);
  expect(broker.problem !== undefined).toBe(isOld);
});

test('a run that is stopped ends alone: another one goes on over the same connection', async () => {
  await bridge.start();
  const peer = connect();
  const opened = open(new AbortController().signal);
  await peer.answer(1, { ok: true });
  const other = await opened;

  const run = new AbortController();
  const stopped = expect(open(run.signal)).rejects.toMatchObject({
    failure: 'closed',
    op: 'begin',
  });
  // The ready notice and two begins make three. Stopping before the second begin is out would not
  // test a request under way.
  await expect.poll(() => peer.seen.length).toBe(3);
  run.abort();
  await stopped;
  // The browser has begun it all the same.
  await peer.answer(2, { ok: true });
  await peer.answer(3, { ok: true });
  // The late answer began a run that nobody holds any more, so the extension has to be told to
  // finish it.
  expect(peer.seen[3]).toMatchObject({ op: 'finish' });

  const answer = other.request('inspect');
  await peer.answer(4, { ok: true, result: 'seen' });
  expect(await answer).toBe('seen');
});

test.each([
  ['0.1.10', false],
  ['0.1', false],
  ['0.1.11', true],
  ['0.2.0', true],
])('an agent leads through GoDaddy with extension %s: %s', async (extensionVersion, leads) => {
  bridge = createBrowserBridge({
    packaged: false,
    executable: '',
    hostScript: '',
    extension,
    home,
  });
  await bridge.start();
  const peer = connect(extensionVersion);
  const opened = open(new AbortController().signal, { provider: 'godaddy', mode: 'chat' });
  if (leads) {
    await peer.answer(1, { ok: true });
    await opened;
  } else {
    // The peer gives no answer here: the refusal must come without one.
    await expect(opened).rejects.toThrow('requires Brightfen Browser Bridge 0.1.11 or newer');
  }
});
