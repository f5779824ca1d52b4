/*
 * Drives UpdateController through whole update cycles with a mocked updater, a stubbed fetch and
 * fake timers, then checks eligibility, failure kinds and the hand-off record in tables. The
 * module's variables are the world around the controller: the closures in createController and the
 * fetch stub read them at each call, so a test may change them after the controller exists.
 * beforeEach puts them back to a signed-in stable channel without a release. A usual test calls
 * allow, sends an action through handle, calls verified where a Mac package must be confirmed, and
 * compares the state.
 */
import { mkdtempSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { UpdateState } from '../../../shared/bridge/index.ts';
import { updateFailures } from '../../../shared/updates.ts';
import type { AutoUpdaterEvents, ReleaseInformation } from './auto-updater.ts';
import { UpdateController } from './controller.ts';
import { classifyUpdateFailure } from './failure.ts';
import { decideHandoff, readHandoff, writeHandoff } from './hand-off.ts';
import { releaseEligibility } from './release-policy.ts';

const FEED = 'https://cloud.example/updates';
const files = (version: string) => ({ zip: `t-${version}.zip`, dmg: `t-${version}.dmg` });
/**
 * The spaces around the notes let a test see that they arrive trimmed.
 */
const offer = (version: string): ReleaseInformation => ({
  version,
  releaseNotes: ' New ',
  files: Object.values(files(version)).map((url) => ({ url })),
});

let ring: () => Promise<UpdateState['accountRing']>;
let policy: unknown;
let pushed: UpdateState[];
let busy: boolean;
let mayRestart: boolean;
let autoInstall: boolean;
/**
 * Set when the controller registers its callback through onPackageVerified, so a controller must
 * exist before a test calls it.
 */
let verified: () => void;
/** What the feed offers; nothing where it has no description of the channel. */
let newest: string | undefined;
let offered: typeof offer;
let download: (events: AutoUpdaterEvents) => Promise<unknown>;
const updater = {
  installOnQuit: vi.fn(),
  configureFeed: vi.fn(),
  download: vi.fn(),
  cancelDownload: vi.fn(),
  handOver: vi.fn(),
  quitAndInstall: vi.fn(),
};

/**
 * Sets the feed and the policy together, because a release counts only where both name the same
 * version and files. Tests that need the two to disagree change one of them afterwards.
 */
const allow = (version: string, channel = 'stable') => {
  newest = version;
  policy = { rings: { [channel]: { version, signed: true, files: files(version) } } };
};

/**
 * The system decides what a finished download means: on Windows the package is ready at once, on a
 * Mac it stays 'verifying' until a test calls verified.
 */
function createController(system: 'mac' | 'windows' = 'mac', packaged = true) {
  const windows = system === 'windows';
  return new UpdateController({
    appVersion: '1.0.0',
    packaged,
    windows,
    updater: {
      available: true,
      downloadedStatus: windows ? 'ready' : 'verifying',
      onPackageVerified(callback) {
        verified = callback;
      },
      recoverRunningSignatureFailure: (message, downloaded) =>
        downloaded && message.includes('running application'),
    },
    feedBase: FEED,
    readRing: () => ring(),
    isBusy: () => busy,
    mayRestart: async () => mayRestart,
    autoInstall: () => autoInstall,
    saveAutoInstall: async (enabled) => {
      autoInstall = enabled;
      return enabled;
    },
    openExternal: async () => {},
    publish: (state) => pushed.push(state),
    // The spies are spread in first, so the check and download below replace or wrap them while
    // the other calls are merely recorded.
    load: async (_windows, events) => ({
      ...updater,
      // Without a release the same error goes out twice, as the missing event and as a rejection,
      // so the controller has to cope with both.
      async check() {
        events.checking();
        if (newest) return events.available(offered(newest));
        const missing = new Error('404');
        events.missing(missing);
        throw missing;
      },
      // Records the call for the assertions, then runs whatever download the test has set, with
      // the events of this controller.
      download(signed) {
        updater.download(signed);
        return download(events);
      },
    }),
  });
}

beforeEach(() => {
  vi.useFakeTimers();
  vi.clearAllMocks();
  vi.spyOn(console, 'error').mockImplementation(() => {});
  ring = async () => 'stable';
  pushed = [];
  busy = false;
  mayRestart = true;
  autoInstall = true;
  newest = undefined;
  offered = offer;
  policy = { rings: {} };
  // The broken number shows the rounding: 41.6 is published as 42. The default download reports
  // its end before it resolves.
  download = async (events) => {
    events.progress(41.6);
    events.downloaded(offer(newest ?? ''));
  };
  // An undefined policy makes the request itself fail, which is classified as 'unavailable'. Any
  // other value is answered as JSON, in a new Response each time because a body can be read only
  // once.
  vi.stubGlobal('fetch', async () => {
    if (policy === undefined) throw new TypeError('fetch failed');
    return Response.json(policy);
  });
});
// Fake timers and the stubbed fetch are global, so they would reach into the next test if they
// stayed.
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

test('the next version comes by itself, and is installed when the app quits or at once', async () => {
  allow('1.1.0');
  const controller = createController();
  controller.start();
  // Fake time passes here, and the promises waiting between the timers are run too, so the check
  // and its download are over when the states are compared.
  await vi.advanceTimersByTimeAsync(15_000);
  expect(pushed.map(({ status, progress }) => [status, progress])).toEqual([
    ['idle', undefined],
    ['checking', undefined],
    ['checking', undefined],
    ['available', 0],
    ['downloading', 0],
    ['downloading', 42],
    ['verifying', 100],
  ]);
  // The download is complete, but a quit would install nothing yet: the version is pending only
  // once the system has verified the package.
  expect(controller.pendingInstall()).toBeUndefined();
  verified();
  expect(controller.state()).toMatchObject({
    status: 'ready',
    version: '1.1.0',
    notes: 'New',
    prepared: true,
    downloadUrl: `${FEED}/t-1.1.0.dmg`,
  });
  expect(controller.pendingInstall()).toBe('1.1.0');

  // The two refusals differ. A running response rejects the action with a sentence, while a person
  // who declines the restart gets the unchanged ready state back.
  busy = true;
  await expect(controller.handle({ action: 'install' })).rejects.toThrow(
    'Finish or stop the current response before updating.',
  );
  expect(updater.quitAndInstall).not.toHaveBeenCalled();
  busy = false;
  // Somebody keeps what runs in their terminal.
  mayRestart = false;
  expect(await controller.handle({ action: 'install' })).toMatchObject({ status: 'ready' });
  expect(updater.quitAndInstall).not.toHaveBeenCalled();
  mayRestart = true;
  await controller.handle({ action: 'install' });
  expect(updater.quitAndInstall).toHaveBeenCalledOnce();
});

// Follows two versions at once: 1.1.0, which the system already holds for the next quit, and
// 1.2.0, which is offered later. Until the second one is handed over and verified, version and
// installsOnQuit differ.
test('a Mac restarts into the version that it names, not into the one it was given before', async () => {
  allow('1.1.0');
  const controller = createController();
  await controller.handle({ action: 'check' });
  verified();
  await controller.handle({ action: 'set-auto-install', enabled: false });
  // It can't be taken back, and the person is told.
  expect(controller.state()).toMatchObject({ autoInstall: false, installsOnQuit: '1.1.0' });
  expect(controller.pendingInstall()).toBe('1.1.0');

  // The switch is off by now, so 1.2.0 is ready without having been handed to the system, and a
  // quit would still install 1.1.0.
  allow('1.2.0');
  await controller.handle({ action: 'check' });
  expect(controller.state()).toMatchObject({
    status: 'ready',
    version: '1.2.0',
    installsOnQuit: '1.1.0',
  });
  // Restarting now would bring 1.1.0, so the first install only hands 1.2.0 over. The restart has
  // to wait for verified.
  await controller.handle({ action: 'install' });
  expect(updater.handOver).toHaveBeenCalledOnce();
  expect(updater.quitAndInstall).not.toHaveBeenCalled();
  // What has begun meanwhile goes on.
  busy = true;
  verified();
  expect(controller.state()).toMatchObject({ status: 'ready', installsOnQuit: '1.2.0' });
  expect(updater.quitAndInstall).not.toHaveBeenCalled();
  // The verification came while the app was busy and caused no restart, so the person has to ask a
  // second time.
  busy = false;
  await controller.handle({ action: 'install' });
  expect(updater.quitAndInstall).toHaveBeenCalledOnce();
});

test('a package that the system never verifies ends in a sentence, and the next check tries again', async () => {
  allow('1.1.0');
  const controller = createController();
  await controller.handle({ action: 'check' });
  // verified is never called here, so ten minutes of fake time pass without a confirmation and the
  // state turns into an error that keeps its version.
  await vi.advanceTimersByTimeAsync(600_000);
  expect(controller.state()).toMatchObject({
    status: 'error',
    version: '1.1.0',
    error: updateFailures.preparation,
  });
  await controller.handle({ action: 'check' });
  expect(controller.state().status).toBe('verifying');
});

test('a falsified version is not downloaded again, and the next one is', async () => {
  allow('1.1.0');
  // The failure arrives as an event and as a rejection. Its words fit the 'verification' row, and
  // for that kind the second check of 1.1.0 must not download again.
  download = async (events) => {
    const error = new Error('sha512 checksum mismatch');
    events.failed(error);
    throw error;
  };
  const controller = createController('mac');
  await controller.handle({ action: 'check' });
  await controller.handle({ action: 'check' });
  expect(updater.download).toHaveBeenCalledOnce();
  expect(controller.state().error).toBe(updateFailures.verification);
  allow('1.2.0');
  await controller.handle({ action: 'check' });
  expect(updater.download).toHaveBeenCalledTimes(2);
});

test('a failed check takes no ready release away, unless the person gets another channel', async () => {
  allow('1.1.0');
  const controller = createController();
  await controller.handle({ action: 'check' });
  verified();
  const ready = controller.state();
  // The policy can't be fetched, which says nothing against the ready release, so the whole state
  // has to stay equal.
  policy = undefined;
  await controller.handle({ action: 'check' });
  expect(controller.state()).toEqual(ready);
  // Withdrawn: the policy names another version than the one that is ready.
  policy = { rings: { stable: { version: '1.0.9', signed: true, files: files('1.0.9') } } };
  await controller.handle({ action: 'check' });
  expect(controller.state().status).toBe('error');

  allow('1.1.0');
  await controller.handle({ action: 'check' });
  verified();
  // The same failed fetch as before, but the ring has changed: what was ready belonged to the
  // stable channel and may not stay ready for team.
  ring = async () => 'team';
  policy = undefined;
  await controller.handle({ action: 'check' });
  expect(controller.state()).toMatchObject({
    status: 'error',
    channel: 'team',
    version: '1.1.0',
    error: updateFailures.unavailable,
  });
});

test('a channel without a release says so, but an offered release does not vanish in silence', async () => {
  const controller = createController();
  await controller.handle({ action: 'refresh' });
  expect(controller.state()).toMatchObject({
    status: 'idle',
    note: 'No release has been published for this channel yet.',
  });
  // Unsigned on a Mac means eligible but not automatic, so the state is 'manual' and no download
  // starts. The cast is needed because policy is unknown.
  allow('1.1.0');
  (policy as { rings: { stable: { signed: boolean } } }).rings.stable.signed = false;
  await controller.handle({ action: 'check' });
  expect(controller.state().status).toBe('manual');
  expect(updater.download).not.toHaveBeenCalled();
  // The policy still names 1.1.0 while the feed describes nothing, so this is an error about a
  // known version and not the quiet note from above.
  newest = undefined;
  await controller.handle({ action: 'check' });
  expect(controller.state()).toMatchObject({ status: 'error', version: '1.1.0' });
});

test('after a sign-out nothing of the former channel stays, nor does an answer that was on its way', async () => {
  ring = async () => 'team';
  allow('1.1.0', 'team');
  const controller = createController();
  const check = controller.handle({ action: 'check' });
  // Moving the clock by zero only lets waiting promises run, so the check is under way when the
  // sign-out comes. ring still answers 'team' afterwards, and that answer must not win.
  await vi.advanceTimersByTimeAsync(0);
  controller.signedOut();
  await check;
  expect(controller.state()).toMatchObject({ accountRing: 'stable', channel: 'stable' });
  expect(controller.state().version).toBeUndefined();
});

test('on Windows a release is installed at quitting only while its package is there', async () => {
  const exe = 'Brightfen-Trellane-1.1.0-windows-x64.exe';
  const controller = createController('windows');
  controller.start();
  expect(updater.installOnQuit).not.toHaveBeenCalledWith(true);
  newest = '1.1.0';
  // The feed still offers the zip and dmg names of offer, while the policy names an exe.
  // releaseEligibility finds two files instead of one and gives nothing, so no package may be
  // installed at quitting.
  policy = { rings: { stable: { version: '1.1.0', signed: true, files: { exe } } } };
  await controller.handle({ action: 'check' });
  expect(controller.state()).toMatchObject({ status: 'error', error: updateFailures.unknown });
  expect(updater.installOnQuit).toHaveBeenLastCalledWith(false);
});

test('on Windows no earlier release is installed while the next one comes', async () => {
  // The Windows policy takes exactly one file whose name carries the offered version, which the
  // default offer doesn't have.
  offered = (version) => ({
    version,
    files: [{ url: `Brightfen-Trellane-${version}-windows-x64.exe` }],
  });
  const offerInstaller = (version: string) => {
    newest = version;
    const exe = `Brightfen-Trellane-${version}-windows-x64.exe`;
    policy = { rings: { stable: { version, signed: true, files: { exe } } } };
  };
  const controller = createController('windows');
  offerInstaller('1.1.0');
  await controller.handle({ action: 'check' });
  expect(controller.state().status).toBe('ready');
  expect(updater.installOnQuit).toHaveBeenLastCalledWith(true);

  offerInstaller('1.2.0');
  let arrive = () => {};
  // This download resolves without an event and leaves its end to arrive, so the test can look at
  // the time in between.
  download = async (events) => {
    arrive = () => events.downloaded(offered('1.2.0'));
  };
  await controller.handle({ action: 'check' });
  expect(controller.state().status).toBe('downloading');
  // 1.1.0 was set to install at quitting; left on, a quit during the download would bring the
  // earlier release.
  expect(updater.installOnQuit).toHaveBeenLastCalledWith(false);
  arrive();
  expect(updater.installOnQuit).toHaveBeenLastCalledWith(true);
  expect(controller.state().installsOnQuit).toBe('1.2.0');
  // Unlike on a Mac, the switch takes effect at once here: the package stays prepared, but a quit
  // no longer installs it.
  await controller.handle({ action: 'set-auto-install', enabled: false });
  expect(controller.state()).toMatchObject({ status: 'ready', prepared: true });
  expect(controller.state().installsOnQuit).toBeUndefined();
});

test('a sign-out ends the download of a release that only the former channel had', async () => {
  ring = async () => 'team';
  allow('1.1.0', 'team');
  // Resolves without reporting progress or an end, so the state stays at 'downloading' until the
  // sign-out.
  download = async () => {};
  const controller = createController();
  await controller.handle({ action: 'check' });
  expect(controller.state().status).toBe('downloading');
  controller.signedOut();
  expect(updater.cancelDownload).toHaveBeenCalledOnce();
  expect(controller.state().status).toBe('idle');
});

test('a build for development checks nothing, and still stores the switch', async () => {
  const controller = createController('mac', false);
  const { status, note } = await controller.handle({ action: 'check' });
  expect([status, note]).toEqual(['disabled', 'Development build. Updates are disabled.']);
  const switched = await controller.handle({ action: 'set-auto-install', enabled: false });
  expect(switched.autoInstall).toBe(false);
});

const exe = 'Brightfen-Trellane-2.0.0-windows-x64.exe';
const mac = { version: '2.0.0', signed: true, files: files('2.0.0') };
const windows = { version: '2.0.0', signed: true, files: { exe } };
const [zip, dmg] = Object.values(files('2.0.0')) as [string, string];
// The last column is the expected automatic: true installs by itself, false is left to the person,
// undefined means no eligibility at all. A name with a slash fails the file name pattern and
// becomes undefined, so '../t.zip' is refused even though feed and policy agree on it. replace
// changes only the first 2, which turns 2.0.0 into 3.0.0.
test.each([
  ['both files in either order', mac, [dmg, zip], true],
  ['a third file', mac, [zip, dmg, 'more.zip'], undefined],
  ['a missing file', mac, [zip], undefined],
  ['another version', { ...mac, version: '1.9.9' }, [zip, dmg], undefined],
  ['signed as a text', { ...mac, signed: 'true' }, [zip, dmg], undefined],
  ['unsigned', { ...mac, signed: false }, [zip, dmg], false],
  [
    'a name that leads elsewhere',
    { ...mac, files: { zip: '../t.zip', dmg } },
    ['../t.zip', dmg],
    undefined,
  ],
  ['an installer', windows, [exe], true],
  ['an unsigned installer', { ...windows, signed: false }, [exe], undefined],
  ['one that may do so', { ...windows, signed: false, automaticUpdates: true }, [exe], true],
  [
    'an installer of another version',
    { ...windows, files: { exe: exe.replace('2', '3') } },
    [exe.replace('2', '3')],
    undefined,
  ],
  ['two installers', windows, [exe, exe], undefined],
] as const)('a release with %s', (_, entry, names, automatic) => {
  const offered = { version: '2.0.0', files: names.map((url) => ({ url })) };
  // The broken team entry is there to show that only the asked channel is parsed. The system
  // follows from whether the entry has an exe.
  const answer = releaseEligibility(
    { rings: { stable: entry, team: 'broken' } },
    'stable',
    offered,
    FEED,
    'exe' in entry.files,
  );
  expect(answer?.automatic).toBe(automatic);
});

// Each message is traced through the order of REASONS: "503" after "http" makes the server error
// 'unavailable', "disk" followed by "full" is 'storage', and the JSON error fits no row.
test.each([
  ['Code signature at URL did not pass validation', 'verification'],
  ['The signature does not match', 'verification'],
  ['The update was not prepared in time', 'preparation'],
  ['ENOSPC: no space left on device', 'storage'],
  ['The disk seems to be full', 'storage'],
  ['EACCES: permission denied', 'permission'],
  ['HttpError: 503 Service Unavailable', 'unavailable'],
  ['The release policy timed out', 'unavailable'],
  ['Unexpected token < in JSON', 'unknown'],
])('"%s" is a failure of the kind %s', (message, kind) => {
  expect(classifyUpdateFailure(new Error(message))).toBe(kind);
});

// The running version is 1.0.0 and the time 91000. A record from 61000 is 30000 old, which leaves
// 60000 of the 90000 window; one from 1000 has reached the limit exactly and is stale, as is one
// from 91001, which lies in the future. The first row is just as old but finished, since the
// version is compared before the age.
test.each([
  [{ version: '1.0.0', from: '0.9.0', at: 1000 }, true, 'finished'],
  [{ version: '1.1.0', from: '1.0.0', at: 61_000 }, true, 'wait'],
  [{ version: '1.1.0', from: '1.0.0', at: 61_000 }, false, 'stale'],
  [{ version: '1.1.0', from: '1.0.0', at: 1000 }, true, 'stale'],
  [{ version: '1.1.0', from: '1.0.0', at: 91_001 }, true, 'stale'],
  [{ version: '1.1.0', from: '0.9.0', at: 61_000 }, true, 'stale'],
  [undefined, true, 'none'],
])('a start after the hand-off %j, with an installer: %s', async (record, installs, kind) => {
  const decision = await decideHandoff(record, '1.0.0', 91_000, async () => installs);
  expect(decision.kind).toBe(kind);
  if (decision.kind === 'wait') expect(decision.remainingMs).toBe(60_000);
});

test('the hand-off is private, and anything else in its place counts as none', () => {
  const folder = mkdtempSync(join(tmpdir(), 'hand-off-'));
  const file = join(folder, 'update-installing.json');
  const record = { version: '1.1.0', from: '1.0.0', at: 5 };
  writeHandoff(folder, record);
  expect(readHandoff(folder)).toEqual(record);
  // The mask drops the bits for the file type and leaves the permissions: read and write for the
  // owner alone.
  expect(statSync(file).mode & 0o777).toBe(0o600);
  // In turn: no object, no JSON, a time that isn't positive, one that isn't whole, a version of
  // two parts, and a first part of five digits where four are the most.
  for (const text of [
    '[]',
    'x',
    JSON.stringify({ ...record, at: 0 }),
    JSON.stringify({ ...record, at: 1.5 }),
    JSON.stringify({ ...record, version: '1.1' }),
    JSON.stringify({ ...record, from: '12345.0.0' }),
  ]) {
    writeFileSync(file, text);
    expect(readHandoff(folder)).toBeUndefined();
  }
});
