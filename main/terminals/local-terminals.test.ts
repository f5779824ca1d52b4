/*
 * Runs `LocalTerminals` against real bash processes in a pseudo terminal, and against a hand-made
 * process where a test has to hold back or end the program itself. Before a test, a new temporary
 * directory, a signed-in account and empty lists are set up. `open` builds the object under test
 * around them, so `terminals = open()` in the middle of a test plays a restart of the app over the
 * same saved files. What the terminals report lands in `events`, which the helpers read back. The
 * last block checks the request schema and needs no terminal.
 */
import {
  linkSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import {
  maxOutput,
  type TerminalEvent,
  type TerminalProgram,
  terminalRequest,
} from '../../shared/bridge/index.ts';
import type { Account } from '../account/session/index.ts';
import { CloudRequestError } from '../base/errors/index.ts';
import { composeDesktopPlatform } from '../platform/index.ts';
import { signedIn } from '../test-session.ts';
import { LocalTerminals, type TerminalStart } from './local-terminals.ts';
import { startInPseudoTerminal } from './pseudo-terminal.ts';

/**
 * Takes a single digit, since a second one would break the UUID's length. 1 stands for the
 * organization, 2 for the website, and the tabs begin at 3.
 */
const id = (digit: number) => `00000000-0000-4000-8000-00000000000${digit}`;
const tab = (digit: number) => ({ orgId: id(1), siteId: id(2), tabId: id(digit) });
const size = { cols: 80, rows: 24 };
const start = (program: TerminalProgram = 'shell', resume = false) =>
  ({ action: 'start', program, size, resume }) as const;
const core = { prepare: async () => '' };
const { processes: family } = composeDesktopPlatform('darwin', {
  sealedCore: core,
  windowsCore: core,
}).providerRuntime;

let directory: string;
let account: Account;
/**
 * While an error stands here, `authorize` fails with it, so a test can withdraw access halfway
 * through.
 */
let denied: Error | undefined;
let events: TerminalEvent[];
let pids: number[];
let terminals: LocalTerminals;

/**
 * Without bash's startup files and with an environment of two variables, the output does not
 * depend on who runs the test.
 */
const shell = async ({ signal }: TerminalStart) => {
  const env = { PS1: '$ ', PATH: process.env.PATH };
  const args = ['--norc', '--noprofile'];
  return startInPseudoTerminal(
    { executable: '/bin/bash', args, cwd: directory, env, family },
    size,
    signal,
  );
};
/**
 * Reads `account`, `directory` and `events` of the running test, so an object built later shares
 * them with the one before it.
 */
const open = (spawn: (start: TerminalStart) => ReturnType<typeof shell> = shell) =>
  new LocalTerminals({
    session: account.session,
    canStart: () => true,
    directory: join(directory, 'terminals'),
    async authorize() {
      if (denied) throw denied;
    },
    spawn,
    event: (event) => events.push(event),
  });
/**
 * Joins the output of all tabs, in the order it came.
 */
const output = () => events.map((event) => (event.type === 'output' ? event.data : '')).join('');
const type = (line: string, digit = 3) =>
  terminals.handle({ ...tab(digit), action: 'write', data: `${line}\n` });
/** The number of the shell that runs in the tab. */
async function shellNumber(digit: number) {
  // The terminal echoes the typed line with `$$` still in it. The pattern below wants digits after
  // `number=`, so it matches the shell's answer and not the echo.
  await type('echo "number=$$="', digit);
  return vi.waitFor(() => {
    const found = /number=(\d+)=/.exec(output())?.[1];
    if (!found) throw new Error('The shell has not answered.');
    // Drops the output read so far, or the next tab's search would find this number again.
    events = events.filter((event) => event.type !== 'output');
    pids.push(Number(found));
    return Number(found);
  });
}
/**
 * Signal 0 reaches nobody and merely asks whether the process exists; ESRCH says that it is gone.
 */
const ended = (pid: number) =>
  vi.waitFor(() => expect(() => process.kill(pid, 0)).toThrow('ESRCH'));

beforeEach(() => {
  directory = mkdtempSync(join(tmpdir(), 'terminals-'));
  ({ account } = signedIn());
  denied = undefined;
  events = [];
  pids = [];
  terminals = open();
});
// The wait makes a test fail if a shell whose number was noted outlives the reset.
afterEach(async () => {
  terminals.reset();
  await Promise.all(pids.map(ended));
});

test('a tab shows its shell, and after a restart of the app what the shell has said', async () => {
  // Nothing has attached this tab, so there is no session for it yet and the start is refused.
  await expect(terminals.handle({ ...tab(3), ...start() })).rejects.toThrow(
    'Reopen this terminal before starting a process.',
  );
  expect(await terminals.handle({ ...tab(3), action: 'attach' })).toEqual({
    running: false,
    program: null,
    exitCode: null,
    historyError: false,
    output: '',
    sequence: 0,
  });
  // Two starts at once must both succeed with one program: the later one gets the promise of the
  // first.
  const both = [1, 2].map(() => terminals.handle({ ...tab(3), ...start() }));
  expect(await Promise.all(both)).toMatchObject([{ running: true }, { running: true }]);
  expect(terminals.hasRunningProgram()).toBe(true);
  await terminals.handle({ ...tab(3), action: 'resize', size: { cols: 97, rows: 31 } });
  // `stty size` names the rows first, so 97 columns by 31 rows come back as "31 97". The text is
  // not ASCII, to show that it survives both the terminal and the saved file.
  await type('stty size; echo "п’ять $LANG"; exit 3');
  await expect.poll(() => events.at(-1)).toMatchObject({ state: { running: false, exitCode: 3 } });
  expect(output()).toContain('31 97');
  expect(output()).toContain('п’ять en_US.UTF-8');
  // Sequence numbers run from 1 without a gap, whatever the type of the event.
  expect(events.map(({ sequence }) => sequence)).toEqual(events.map((_, place) => place + 1));
  expect(terminals.hasRunningProgram()).toBe(false);

  terminals = open();
  const later = await terminals.handle({ ...tab(3), action: 'attach' });
  expect(later).toMatchObject({ running: false, program: 'shell', exitCode: 3, output: output() });
  expect(later?.output).toContain('п’ять');
});

test('nothing is kept of a shell that was closed, and an AI’s terminal can be opened again', async () => {
  for (const [digit, program] of [
    [3, 'shell'],
    [4, 'codex'],
    [5, 'shell'],
  ] as const) {
    await terminals.handle({ ...tab(digit), action: 'attach' });
    await terminals.handle({ ...tab(digit), ...start(program) });
    // The echo of this line shows `pass""word`. "a password" in one piece can come from the
    // shell's answer alone.
    await type('echo "a pass""word"; exit', digit);
    await expect.poll(() => events.at(-1)).toMatchObject({ state: { running: false } });
  }
  await terminals.handle({ ...tab(3), action: 'close' });
  await terminals.handle({ ...tab(4), action: 'close' });
  // The next one was not looked at since the app began.
  terminals = open();
  await terminals.handle({ ...tab(5), action: 'close' });
  // Three histories were saved. Closing removed those of the shells in tabs 3 and 5, and the one
  // of the AI tool in tab 4 remains.
  expect(readdirSync(join(directory, 'terminals'))).toHaveLength(1);
  const again = await terminals.handle({ ...tab(4), action: 'attach' });
  expect(again?.output).toContain('a password');
});

test('a shell that is killed from outside has not succeeded', async () => {
  await terminals.handle({ ...tab(3), action: 'attach' });
  await terminals.handle({ ...tab(3), ...start() });
  await type('kill -9 $$');
  // A death by signal is reported as 128 plus its number, here 128 + 9.
  await expect.poll(() => events.at(-1)).toMatchObject({ state: { exitCode: 137 } });
});

test('closing, stopping and signing out leave no process behind', async () => {
  for (const digit of [3, 4, 5]) {
    await terminals.handle({ ...tab(digit), action: 'attach' });
    await terminals.handle({ ...tab(digit), ...start() });
  }
  const [closed, stopped, left] = [
    await shellNumber(3),
    await shellNumber(4),
    await shellNumber(5),
  ];
  // This shell ignores the hangup and never leaves its loop, so a hangup alone would not end it
  // when the person signs out.
  await type('trap "" HUP; while true; do read -r _; done', 5);
  await terminals.handle({ ...tab(3), action: 'close' });
  await ended(closed);
  await terminals.handle({ ...tab(4), action: 'stop' });
  await ended(stopped);
  expect(events.findLast(({ tabId }) => tabId === id(4))).toMatchObject({
    state: { running: false, exitCode: null },
  });
  terminals.reset();
  expect(events.at(-1)).toMatchObject({ ...tab(5), type: 'access-lost' });
  await ended(left);
  // The reset has forgotten the session, and a write to an unknown tab is answered with null
  // instead of an error.
  expect(await terminals.handle({ ...tab(5), action: 'write', data: 'x' })).toBeNull();
});

// In each case the program arrives after the terminal is done with it. The message tells which of
// the reasons the waiting start was given.
test.each<[string, string, () => unknown]>([
  ['the sign-out', 'The signed-in account changed. Reopen the terminal.', () => terminals.reset()],
  [
    'another sign-in',
    'The signed-in account changed. Reopen the terminal.',
    () => {
      // Nothing is called on `terminals` here. The start has to notice by itself that the session
      // it began with has ended.
      account.confirm('bob', 'another');
    },
  ],
  [
    'the tab was closed',
    'This terminal was closed.',
    () => terminals.handle({ ...tab(3), action: 'close' }),
  ],
  [
    'it was stopped',
    'This terminal was stopped.',
    () => terminals.handle({ ...tab(3), action: 'stop' }),
  ],
  [
    'access was lost',
    'This terminal was closed.',
    () => {
      // The refusal meets tab 4, yet it must end the start in tab 3, because both belong to the
      // same website.
      denied = new CloudRequestError('No access.', 403);
      return terminals.handle({ ...tab(4), action: 'attach' }).catch(() => {});
    },
  ],
])('a program that starts after %s is ended', async (_case, message, happens) => {
  const kill = vi.fn();
  let signal: AbortSignal | undefined;
  let finish = () => {};
  const slow = new Promise<void>((resolve) => {
    finish = resolve;
  });
  terminals = open(async (asked) => {
    ({ signal } = asked);
    await slow;
    return { write() {}, resize() {}, kill, listen() {} };
  });
  await terminals.handle({ ...tab(3), action: 'attach' });
  const starting = terminals.handle({ ...tab(3), ...start() });
  // Attached before anything happens, so that the rejection has a handler at whatever moment it
  // comes.
  const refused = expect(starting).rejects.toThrow(message);
  // Authorization comes before the spawn. Without this wait the event could strike before a
  // program is under way.
  await expect.poll(() => signal).toBeDefined();
  await happens();
  finish();
  await refused;
  // The process was handed over too late to be run, and still has to be killed, exactly once.
  expect(kill).toHaveBeenCalledOnce();
  expect(signal?.aborted).toBe(true);
  expect(terminals.hasRunningProgram()).toBe(false);
});

test('a lost access ends the website’s terminals within a minute, a lost connection does not', async () => {
  // Only the interval is faked, so other timers and promises go on as usual.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  try {
    for (const digit of [3, 4]) await terminals.handle({ ...tab(digit), action: 'attach' });
    // A 503 says that the cloud cannot answer, which is no refusal: the first check must leave
    // both tabs alone.
    denied = new CloudRequestError('Later.', 503);
    await vi.advanceTimersByTimeAsync(60_000);
    expect(events).toEqual([]);
    denied = new CloudRequestError('Gone.', 404);
    await vi.advanceTimersByTimeAsync(60_000);
    const lost = events.filter((event) => event.type === 'access-lost');
    expect(lost.map(({ tabId }) => tabId)).toEqual([id(3), id(4)]);
    await expect(terminals.handle({ ...tab(3), ...start() })).rejects.toThrow('Gone.');
  } finally {
    vi.useRealTimers();
  }
});

test('an AI conversation is resumed with its own id, and only in its own program', async () => {
  const started: TerminalStart[] = [];
  const exits: ((code: number) => void)[] = [];
  const spawn = async (asked: TerminalStart) => {
    started.push(asked);
    return {
      write() {},
      resize() {},
      kill() {},
      // Keeps the exit callback, so that the test decides when the program ends.
      listen: ({ onExit }: { onExit: (code: number) => void }) => void exits.push(onExit),
    };
  };
  terminals = open(spawn);
  await terminals.handle({ ...tab(3), action: 'attach' });
  await terminals.handle({ ...tab(3), ...start('claude-code') });
  exits[0]?.(0);
  terminals = open(spawn);
  await terminals.handle({ ...tab(3), action: 'attach' });
  // The saved conversation belongs to Claude Code. Resuming it with another program is refused
  // before anything is spawned.
  for (const program of ['codex', 'shell'] as const)
    await expect(terminals.handle({ ...tab(3), ...start(program, true) })).rejects.toThrow(
      'There is no saved provider session for this terminal.',
    );
  await terminals.handle({ ...tab(3), ...start('claude-code', true) });
  const [first, second] = started.map(({ claudeSession }) => claudeSession);
  expect(first).toMatch(/^[0-9a-f-]{36}$/);
  expect(second).toBe(first);
});

test('only the end of a long output is kept, and a history that is not the app’s own is left alone', async () => {
  const folder = join(directory, 'terminals');
  await terminals.handle({ ...tab(3), action: 'attach' });
  await terminals.handle({ ...tab(3), ...start() });
  await type('seq 200000; exit');
  await expect.poll(() => events.at(-1)).toMatchObject({ state: { exitCode: 0 } });
  // The digits alone make 1,088,895 characters: 9 + 180 + 2,700 + 36,000 + 450,000 for the numbers
  // below 100,000, and 100,001 times 6 for the rest.
  expect(output().length).toBeGreaterThan(1_000_000);
  const [name = ''] = readdirSync(folder);
  const file = join(folder, name);
  expect(JSON.parse(readFileSync(file, 'utf8')).output).toBe(output().slice(-maxOutput));

  const saved = readFileSync(file);
  const outside = join(directory, 'outside');
  writeFileSync(outside, saved);
  // A symbolic link, a second hard link, a file over the size limit and an unknown program. The
  // spaces leave the JSON valid, so it is the size that gets the third one refused.
  const replacements = [
    () => symlinkSync(outside, file),
    () => linkSync(outside, file),
    () => writeFileSync(file, `${saved}${' '.repeat(1_573_888)}`),
    () => writeFileSync(file, '{"program":"fish"}'),
  ];
  for (const replace of replacements) {
    // Frees the name for the links, and keeps the later writes from going through a link into
    // `outside`.
    rmSync(file);
    replace();
    terminals = open();
    const found = await terminals.handle({ ...tab(3), action: 'attach' });
    expect(found).toMatchObject({ historyError: true, output: '', program: null });
  }
  // A new start gets over the unreadable history. The file outside must stay as it was, although a
  // link to it had stood in the history's place.
  expect(await terminals.handle({ ...tab(3), ...start() })).toMatchObject({ historyError: false });
  expect(readFileSync(outside)).toEqual(saved);
});

test.each([
  [{ action: 'resize', size: { cols: 1, rows: 24 } }, false],
  [{ action: 'resize', size: { cols: 500, rows: 300 } }, true],
  [{ action: 'write', data: 'x'.repeat(65_536) }, true],
  [{ action: 'write', data: 'x'.repeat(65_537) }, false],
  [{ action: 'start', program: 'fish', size, resume: false }, false],
  [{ action: 'attach', userId: 'bob', env: {} }, true],
])('request %o passes: %s', (fields, passes) => {
  const { success, data } = terminalRequest.safeParse({ ...tab(3), ...fields });
  expect(success).toBe(passes);
  // Fields the schema does not know are dropped, so a window cannot pass a user or an environment
  // along with its request.
  if (data?.action === 'attach') expect(data).toEqual({ ...tab(3), action: 'attach' });
});
