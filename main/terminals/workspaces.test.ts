/*
 * Exercises the sharing, renewal and failure of website workspaces on a real temporary folder,
 * with a cloud, folder preparation and relay that are replaced by small recorders. The cloud
 * replacement looks up its answer by the last part of the request path, so a test changes what the
 * cloud says by putting another function into the answers. Requests, relay signals and edits are
 * collected in arrays that are made anew before each test, and the expectations read them along
 * with the files left on disk.
 */
import {
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  readlinkSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import { CloudRequestError } from '../base/errors/index.ts';
import { composeDesktopPlatform } from '../platform/index.ts';
import { signedIn } from '../test-session.ts';
import { createWebsiteAccesses } from '../website-access/access/index.ts';
import { conversationDirectory } from './conversation-folder.ts';
import { startTerminalProcess } from './process.ts';
import { TerminalWorkspaces } from './workspaces.ts';

const id = (digit: number) => `00000000-0000-4000-8000-00000000000${digit}`;
const scope = { userId: 'ann', orgId: id(1), siteId: id(2), tabId: id(3) };
const site = { id: id(2), name: 'Bakery', url: 'https://bakery.example', status: 'active' };
const run = { id: id(9), connection: { root: '/www', php: 'php', scope: 'site' } };

let base: string;
let folder: string;
let requests: string[];
/**
 * Keyed by the last part of a path. They are functions so that an answer can throw or have a side
 * effect at the moment of the request.
 */
let answers: Record<string, () => unknown>;
/**
 * The signal each relay was started with, in order of starting; an aborted one means that its
 * relay was told to end.
 */
let relays: AbortSignal[];
let edits: string[];
let workspaces: TerminalWorkspaces;
const ann = signedIn(async (path, method = 'GET') => {
  const name = path.split('/').at(-1) ?? '';
  if (method !== 'GET') requests.push(`${method} ${name}`);
  // A request without a prepared answer gets an empty list, so a test names only the answers it
  // cares about.
  return answers[name]?.() ?? [];
}, 'ann').session;
const acquire = (signal: AbortSignal) => workspaces.acquire(ann, scope, signal);
const prepareWebsiteWorkspace = vi.fn(async () => folder);
/**
 * The config path it answers is never created. That is enough, because the tests read where the
 * link points and do not follow it.
 */
const startRelay = vi.fn(async ({ signal }: { signal: AbortSignal }) => {
  relays.push(signal);
  return { config: join(base, 'relay/ssh-config'), close() {} };
});
const status = () => readFileSync(join(folder, '.trellane/terminal-ssh.md'), 'utf8');

beforeEach(() => {
  // Forgets the calls but keeps the implementations given above, so each test counts from zero.
  vi.clearAllMocks();
  base = mkdtempSync(join(tmpdir(), 'shared-'));
  folder = join(base, 'websites/one');
  // The replaced preparation lays nothing out, so the folder for the status note and the config
  // link has to exist beforehand.
  mkdirSync(join(folder, '.trellane'), { recursive: true });
  requests = [];
  relays = [];
  edits = [];
  answers = { snapshot: () => ({ sites: [site] }), 'terminal-access': () => run };
  workspaces = new TerminalWorkspaces({
    base: () => base,
    preparation: { prepareWebsiteWorkspace },
    beginEdits: async ({ tabId }) => {
      edits.push(`begin ${tabId}`);
      return () => edits.push(`end ${tabId}`);
    },
    accesses: createWebsiteAccesses({
      session: () => ann,
      personalFolder: () => join(base, 'person'),
      startRelay,
    }),
  });
});

test('the terminals of a website share one folder and one relay until the last one ends', async () => {
  const tabs = [new AbortController(), new AbortController()];
  // Both calls start before the folder is ready. The second finds the entry that the first has
  // already put into the map, hence one preparation and one relay.
  const acquired = tabs.map(({ signal }, tabId) =>
    workspaces.acquire(ann, { ...scope, tabId: `${tabId}` }, signal),
  );
  expect(await Promise.all(acquired)).toEqual([folder, folder]);
  expect(prepareWebsiteWorkspace).toHaveBeenCalledOnce();
  expect(startRelay).toHaveBeenCalledOnce();
  expect(readlinkSync(join(folder, '.trellane/ssh-config'))).toBe(join(base, 'relay/ssh-config'));
  expect(status()).toMatch(/^# Saved website SSH\n\nUse `ssh -F .trellane\/ssh-config/);

  // Two holders become one: this tab's edits end, but the relay stays. Only the second abort
  // brings the count to zero and ends the shared lifetime.
  tabs[0]?.abort();
  expect(edits).toEqual(['begin 0', 'begin 1', 'end 0']);
  expect(relays[0]?.aborted).toBe(false);
  tabs[1]?.abort();
  expect(relays[0]?.aborted).toBe(true);
  expect(requests).toEqual(['POST terminal-access', `DELETE ${run.id}`]);
  // The entry went with its last holder, so this tab prepares from the beginning and a second
  // relay starts.
  await acquire(new AbortController().signal);
  expect(startRelay).toHaveBeenCalledTimes(2);
});

// The count is the number of shells holding the folder beforehand. With 0, acquiring prepares it
// and the single holder needs no refresh; with 1, acquiring reuses it and the refresh for two
// holders prepares it. Either way one call is expected.
test.each([
  ['nobody', 0],
  ['a shell', 1],
])('an AI tool’s start lays the folder out once, where %s has it already', async (_, count) => {
  const { signal } = new AbortController();
  if (count) await acquire(signal);
  // Takes the shell's own preparation out of the count.
  prepareWebsiteWorkspace.mockClear();
  const core = { prepare: async () => '' };
  const { processes: family } = composeDesktopPlatform('linux', {
    sealedCore: core,
    windowsCore: core,
  }).providerRuntime;
  const program = { person: ann, scope: { ...scope, tabId: id(4) }, program: 'codex', signal };
  const place = { executable: '/bin/true', args: [], cwd: base, env: {}, family };
  await startTerminalProcess({ ...program, size: { cols: 80, rows: 24 }, resume: false } as never, {
    terminalShell: '/bin/sh',
    programs: {
      providerEnvironment: () => ({}),
      findInstalled: async () => place.executable,
      launch: async () => place,
    } as never,
    codexArguments: async () => [],
    workspaces,
    locale: () => 'en',
  });
  expect(prepareWebsiteWorkspace).toHaveBeenCalledOnce();
});

test('a failed preparation is made again, and a disabled website is refused', async () => {
  const { signal } = new AbortController();
  // Fails once only. The failed holder lets go and its entry is removed, so the same signal can
  // acquire again and gets a new preparation.
  prepareWebsiteWorkspace.mockRejectedValueOnce(new Error('The disk is full.'));
  await expect(acquire(signal)).rejects.toThrow('The disk is full.');
  expect(await acquire(signal)).toBe(folder);
  answers.snapshot = () => ({ sites: [{ ...site, status: 'disabled' }] });
  // The first website is still held and would be answered from the map; another id makes another
  // key and so asks the cloud.
  const other = { ...scope, siteId: id(5) };
  await expect(workspaces.acquire(ann, other, signal)).rejects.toMatchObject({
    status: 404,
  });
});

/**
 * Answers a function that throws when called, which the asynchronous cloud replacement turns into
 * a rejected request.
 */
const refuse = (message: string, status: number) => () => {
  throw new CloudRequestError(message, status);
};
// Each row gives the cloud's answer and the sentence expected in the note. A 403 passes on the
// cloud's own words, while a 404 is replaced by a general sentence.
test.each<[string, () => unknown, string]>([
  [
    'none is saved',
    () => ({ id: null, connection: null }),
    'There is no verified saved SSH connection available to this account for this website.',
  ],
  [
    'the cloud does not know of it',
    refuse('Not found', 404),
    'Trellane could not attach saved SSH. Local commands and website context are available.',
  ],
  ['the cloud refuses', refuse('Ask an owner.', 403), 'Ask an owner.'],
  [
    'the relay does not start',
    () => {
      // Here access is granted and only the relay fails, so this is the row in which there is an
      // access to give back.
      startRelay.mockRejectedValueOnce(new Error('No port.'));
      return run;
    },
    'Trellane could not start the saved SSH connection. Local commands are available.',
  ],
])('a terminal starts without SSH when %s', async (_case, answer, sentence) => {
  answers['terminal-access'] = answer;
  const { signal } = new AbortController();
  expect(await acquire(signal)).toBe(folder);
  expect(status()).toBe(`# Saved website SSH\n\n${sentence}\n`);
  // Looks at the link itself, so even one whose target does not exist would be noticed.
  expect(lstatSync(join(folder, '.trellane/ssh-config'), { throwIfNoEntry: false })).toBe(
    undefined,
  );
  // Access is given back exactly where a relay was attempted; in the other rows none was granted.
  const given = requests.includes(`DELETE ${run.id}`);
  expect(given).toBe(startRelay.mock.calls.length > 0);
});

test('a connection that the cloud takes back says why, and is made anew once the person may have it again', async () => {
  // Only these timers are replaced. File work goes on in real time, which is why the notes are
  // waited for below.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'] });
  try {
    const { signal } = new AbortController();
    await acquire(signal);
    answers.renew = refuse('Your access has ended.', 403);
    // Set before the renewal fails, so that the first attempt to reconnect meets a temporary
    // refusal.
    answers['terminal-access'] = refuse('Not now.', 503);
    await vi.advanceTimersByTimeAsync(60_000);
    expect(relays[0]?.aborted).toBe(true);
    await vi.waitFor(() => expect(status()).toContain('Your access has ended. Work stopped;'));
    // Leaves out the first request, which obtained the access.
    expect(requests.slice(1)).toEqual(['POST renew', `DELETE ${run.id}`]);

    // The first pause is 5000 ms: that attempt leaves the 503's message in the note, and a later
    // one within the next ten seconds succeeds.
    await vi.advanceTimersByTimeAsync(5000);
    await vi.waitFor(() => expect(status()).toContain('Not now.'));
    answers['terminal-access'] = () => run;
    await vi.advanceTimersByTimeAsync(10_000);
    await vi.waitFor(() => expect(status()).toContain('Use `ssh -F .trellane/ssh-config'));
    expect(relays.map(({ aborted }) => aborted)).toEqual([true, false]);
  } finally {
    vi.useRealTimers();
  }
});

test('an AI tab has a folder of its own, and what was written over its links is set aside', async () => {
  const asked = { scope, shared: folder, resume: false, program: 'codex' } as const;
  await expect(conversationDirectory(base, { ...asked, resume: true })).rejects.toThrow(
    'This older Codex tab has no saved resume location.',
  );
  const { folder: own } = await conversationDirectory(base, asked);
  // Resuming finds the same folder, and untouched links give nothing to set aside.
  const again = await conversationDirectory(base, { ...asked, resume: true });
  expect(again).toEqual({ folder: own, setAside: [] });
  expect(readlinkSync(join(own, '.trellane'))).toBe(join(folder, '.trellane'));

  // Two rounds show that the number rises: "mine" goes to trellane-set-aside-1.md, and "newer" to
  // trellane-set-aside-2.md without replacing it.
  for (const [count, words] of ['mine', 'newer'].entries()) {
    // The link must go first, since writing through it would change the shared document instead.
    rmSync(join(own, 'trellane.md'));
    writeFileSync(join(own, 'trellane.md'), words);
    const aside = `trellane-set-aside-${count + 1}.md`;
    const resumed = await conversationDirectory(base, { ...asked, resume: true });
    expect(resumed.setAside).toEqual([aside]);
    expect(readFileSync(join(own, aside), 'utf8')).toBe(words);
    expect(readlinkSync(join(own, 'trellane.md'))).toBe(join(folder, 'trellane.md'));
  }
});
