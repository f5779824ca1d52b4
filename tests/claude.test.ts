/*
 * Drives the Claude provider through whole turns, with prompts whose `#` words decide what the
 * `claude` executable does. All tests share one provider, one settings object and one folder, so
 * they depend on order: the first leaves the tool signed in, and a test that changes a setting
 * puts it back. A turn yields its events and a promise of the result, while permissions, questions
 * and tool calls come back through callbacks in the options. The tests written out here each end
 * by waiting until no process or private folder is left.
 */
import { execFileSync } from 'node:child_process';
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import {
  type BackgroundWords,
  createClaude,
  type ProviderRunOptions,
} from '../main/ai/providers/index.ts';
import type { ToolGroup } from '../main/ai/tool-group/index.ts';
import {
  canHide,
  person,
  placeAiTools,
  runTurn,
  session,
  testReplyEnds,
} from './support/ai-tools.ts';

const { folder, parts, running, settings } = placeAiTools();
const claude = createClaude(parts);
const selection = { provider: 'claude-code', model: 'sonnet' } as const;
/**
 * `options` is spread last, so a test can replace even the selection or the folder. It resolves
 * while the reply may still be under way, which lets a test stop it or read its events.
 */
const say = (prompt: string, options: Partial<ProviderRunOptions> = {}) =>
  runTurn(claude, { selection, cwd: join(folder, 'work'), prompt, ...options });
/**
 * Returning the `result` promise from an async function makes the caller wait for the finished
 * reply.
 */
const answered = async (prompt: string, options?: Partial<ProviderRunOptions>) =>
  (await say(prompt, options)).result;
const privateFolders = () => readdirSync(folder).filter((name) => name.includes('context'));
/** Neither a process nor a private file. */
const nothingLeft = () =>
  vi.waitFor(() => {
    // `waitFor` repeats both checks until neither throws, since processes and folders may go a
    // little after the reply ends.
    expect(running()).toEqual([]);
    expect(privateFolders()).toEqual([]);
  });

test('the status tells whether the tool is signed in, and what it offers', async () => {
  expect(await claude.status()).toMatchObject({
    installed: true,
    connected: false,
    label: 'Sign in with Claude Code to continue',
    models: [],
  });
  // The turn itself is rejected here, with the same sentence as the label, so there is no result
  // to read.
  await expect(say('Hello')).rejects.toThrow('Sign in with Claude Code to continue');
  await claude.signIn(new AbortController().signal);
  const status = await claude.status();
  expect(status).toMatchObject({ connected: true, canSignOut: true, version: '2.1.300' });
  expect(status.models[0]).toMatchObject({ id: 'sonnet', isDefault: true });
  expect(status.models[0]?.efforts).toContain('xhigh');
  // This changes the sign-in behind the provider's back, so `status` has to ask the tool again
  // rather than repeat what it learned from `signIn`.
  const byHand = (...args: string[]) => execFileSync(join(folder, 'claude'), ['auth', ...args]);
  byHand('login', '--console');
  const withKey = await claude.status();
  expect(withKey).toMatchObject({ label: 'Your Claude API account', canSignOut: false });
  expect(withKey).not.toHaveProperty('accountEmail');
  // Replaces the key sign-in, and the tests below start from this state.
  byHand('login');
  const gone = AbortSignal.abort();
  await expect(claude.status(gone)).rejects.toThrow();
  await nothingLeft();
});

test('a second message goes to the same process, which remembers the first', async () => {
  const first = await answered('What is this?', { session: session('', 'm1') });
  expect(first).toMatchObject({ canceled: false, error: undefined });
  expect(first.text.match(/I am the stand-in for Claude Code/g)).toHaveLength(1);
  const [process] = running();
  const second = await answered('the whole conversation', {
    session: session('m1', 'm2', 'And now?'),
  });
  // Only the first message contained these words, so the process must have remembered them. The
  // previous id `m1` is where the first turn ended, which lets the conversation go on.
  expect(second.text).toContain('Before that you wrote: “What is this?”');
  expect(running()).toEqual([process]);

  // No turn ended at `other`, so nothing may be carried over from the first conversation.
  const elsewhere = await answered('Anew', { session: session('other', 'm3') });
  expect(elsewhere.text).not.toContain('Before that');
  settings.autoPermissions = true;
  // Here the previous id `m3` does match, so the changed setting alone accounts for the lost
  // memory.
  const changed = await answered('Anew', { session: session('m3', 'm4', 'Continued') });
  expect(changed.text).not.toContain('Before that');
  settings.autoPermissions = false;
  // A conversation's process outlives its reply, so it has to be ended before `nothingLeft` can
  // pass.
  parts.sessions.clearProviderSessions();
  await nothingLeft();
});

test('the app’s tools answer, and no other account can read how they are reached', async () => {
  const seen: string[] = [];
  const tools: ToolGroup = {
    definitions: [{ name: 'trellane_account', description: 'Reads', inputSchema: {} }],
    async call(_name, args) {
      // The private folder has to be looked at during the call, because it is gone once the turn
      // is over.
      const [privateFolder = ''] = privateFolders();
      const file = join(folder, privateFolder, 'tool-servers.json');
      // The mask drops the file type bits: 0o100600 & 0o777 gives 0o600, readable and writable by
      // the owner alone.
      expect(statSync(file).mode & 0o777).toBe(0o600);
      const { Authorization } = JSON.parse(readFileSync(file, 'utf8')).mcpServers.trellane.headers;
      seen.push(Authorization.replace('Bearer ', ''), ...running());
      return { user: 'Robin', args };
    },
  };
  const { result, events } = await say('#tool trellane_account {"a":1}', { tools });
  expect((await result).text).toContain('{"user":"Robin","args":{"a":1}}');
  // The token was pushed first and the command lines after it. If the tool was never called,
  // `none` has 4 characters and fails the length check.
  const [token = 'none', ...commandLines] = seen;
  expect(token).toHaveLength(64);
  // With no command lines at all, the next check would pass without proving anything.
  expect(commandLines.length).toBeGreaterThan(0);
  expect(commandLines.join()).not.toContain(token);
  const steps = events.filter((event) => event.type === 'activity');
  expect(steps.map(({ state }) => state)).toEqual(['running', 'complete']);
  await nothingLeft();
});

test('Claude does what the person permits, asks no further than needed, and takes answers', async () => {
  // The answers are used in order: `allow-session` covers both `echo` commands, `Green` the
  // question, `deny` the `touch`, and `allow-auto` the first edit. The second edit then asks
  // nothing, and `unused` ends up empty.
  const { onInteraction, unused } = person(settings, [
    'allow-session',
    'Green',
    'deny',
    'allow-auto',
  ]);
  const made = join(folder, 'work/made.txt');
  const work = [
    '#command echo done >> made.txt',
    '#command echo done >> made.txt',
    '#question Which colour? Blue, Green',
    '#command touch refused.txt',
    '#edit made.txt allowed',
    '#edit made.txt without a question',
  ];
  const { text, canceled } = await answered(work.join('\n'), { onInteraction });
  expect(canceled).toBe(false);
  expect(text).toContain('You chose: Green\n\n\nYou refused the command.\n');
  expect(readFileSync(made, 'utf8')).toBe('done\ndone\nallowed\nwithout a question\n');
  expect(existsSync(join(folder, 'work/refused.txt'))).toBe(false);
  expect(unused).toEqual([]);
  expect(settings.autoPermissions).toBe(true);
  settings.autoPermissions = false;

  // No `onInteraction` is given, so nobody can permit the command and it is refused.
  expect((await answered('#permission touch refused.txt')).text).toContain('You refused');
  await nothingLeft();
});

test('without the automatic mode only commands for the website run unasked, whatever the person’s own settings say', async () => {
  mkdirSync(join(homedir(), '.claude'), { recursive: true });
  const own = join(homedir(), '.claude/settings.json');
  // `acceptEdits` would let the edit below through unasked, so its refusal shows that this file
  // does not decide.
  writeFileSync(own, JSON.stringify({ permissions: { defaultMode: 'acceptEdits' } }));
  mkdirSync(join(folder, 'work/.trellane'), { recursive: true });
  writeFileSync(join(folder, 'work/.trellane/ssh-config'), '');
  const website = 'ssh -F .trellane/ssh-config trellane-site';
  const work = [
    `#command ${website} -- 'wp core version'`,
    `#command ${website} -o ProxyCommand='touch refused.txt' true`,
    `#command ${website} 'wp core version'`,
    '#edit refused.txt Hello',
  ];
  const onInteraction = vi.fn(async () => ({ behavior: 'deny' }));
  const { text } = await answered(work.join('\n'), { onInteraction });
  // One fenced block means only the first command ran. The two refusals are for the one with
  // `ProxyCommand`, which would have ssh start a local command, and the one without `--`; the last
  // is for the edit.
  expect(text).toMatch(
    /^```\nssh: .*\n```\n(?:\s*You refused the command\.){2}\s*You refused the change\.\n$/,
  );
  expect(existsSync(join(folder, 'work/refused.txt'))).toBe(false);
  rmSync(own);
  await nothingLeft();
});

test('where the automatic mode cannot check commands, the person is asked', async () => {
  settings.autoPermissions = true;
  const onInteraction = vi.fn(async () => ({ behavior: 'allow' }));
  const { text } = await answered('#unchecked\n#command echo permitted', { onInteraction });
  expect(text).toContain('Auto mode is unavailable');
  expect(text).toMatch(/\npermitted\n```\n$/);
  expect(onInteraction).toHaveBeenCalledOnce();
  // Known from now on, it is not tried again.
  await answered('#command echo again', { onInteraction });
  // The calls add up over both messages, one question each.
  expect(onInteraction).toHaveBeenCalledTimes(2);
  settings.autoPermissions = false;
  await nothingLeft();
});

test('what Claude says by itself, once work in its background has ended, answers no question', async () => {
  const said: BackgroundWords[] = [];
  const ask = async (prompt: string, previous: string, next: string) => {
    const onBackgroundWork = (words: BackgroundWords) => void said.push(words);
    const options = { session: session(previous, next, prompt), onBackgroundWork };
    return (await answered(prompt, options)).text;
  };
  const begun = 'It runs in the background.\n';
  const latest = async (count: number) => {
    // Words said unasked arrive after the reply, through the callback, so their number is polled.
    await expect.poll(() => said.length).toBe(count);
    return said.at(-1) ?? { id: '', text: '' };
  };

  expect(await ask('#background 1 #say Twelve images are broken.', '', 'm1')).toBe(begun);
  const [process] = running();
  const before = await latest(1);
  expect(before.text).toBe('Twelve images are broken.');

  // The next question comes while Claude speaks.
  expect(await ask('#background 0 #time 2', before.id, 'm2')).toBe(begun);
  // Gives Claude time to begin speaking. The words have no known id yet, so the next question
  // continues from `m2`; the exact texts below show that the two did not mix.
  await pause(500);
  expect(await ask('#say At nine.', 'm2', 'm3')).toBe('At nine.');
  expect((await latest(2)).text).toMatch(/^(\d+\n)+$/);

  // Nobody is there to permit anything, and the next question does not wait for it.
  expect(await ask('#background 0 #permission touch refused.txt', 'm3', 'm4')).toBe(begun);
  const refused = await latest(3);
  expect(refused.text).toBe('You refused the command.\n');
  expect(await ask('#say At ten.', refused.id, 'm5')).toBe('At ten.');
  expect(said.map(({ isCut }) => isCut)).toEqual([false, false, false]);

  // It ends in the middle of what it says.
  expect(running()).toEqual([process]);
  // The crash ends the process, so this conversation needs no clearing before `nothingLeft`.
  expect(await ask('#background 0 #crash', 'm5', 'm6')).toBe(begun);
  expect(await latest(4)).toMatchObject({ text: 'This answer ends in the mid', isCut: true });
  await nothingLeft();
});

test('a stop ends the reply at once, and what it had started', async () => {
  const controller = new AbortController();
  // `:` does nothing in the shell, but it puts the folder's path into the command line.
  const { result } = await say(`#permission sleep 600; : ${folder}`, {
    signal: controller.signal,
    onInteraction: async () => ({ behavior: 'allow' }),
  });
  // Stopping before the command runs would leave nothing started to clean up.
  await expect.poll(() => running().join()).toContain('sleep 600');
  controller.abort();
  expect(await result).toMatchObject({ canceled: true, error: undefined });
  await nothingLeft();
});

test.each([
  ['#crash', 'Claude Code stopped before completing this response.'],
  [
    '#limit',
    'Claude Code reached its weekly usage limit. Select another connected provider or retry after it resets.',
  ],
])('%s ends the reply with a sentence', async (word, sentence) => {
  // The `&` and the redirected output let the command return at once, so the sleep is still alive
  // when the second line ends the reply.
  const message = `#permission (sleep 600; : ${folder}) > /dev/null 2>&1 &\n${word}`;
  const onInteraction = async () => ({ behavior: 'allow' });
  expect(await answered(message, { onInteraction })).toMatchObject({
    canceled: true,
    error: sentence,
  });
  await nothingLeft();
});

testReplyEnds({ say, parts, running, nothingLeft });

test.each([
  ['conversation', {}],
  ['restricted run', { mode: 'siteground' }],
])('a limit met in a %s tells when it ends', async (_, options) => {
  const { result, events } = await say('#limit', options);
  // The events are complete only once the reply has ended.
  await result;
  const failure = events.find(({ type }) => type === 'error');
  // `Object(undefined)` is an empty object, so a missing event gives 0 and fails the check below
  // instead of breaking the destructuring.
  const { limitedUntil = 0 } = Object(failure);
  expect(limitedUntil).toBeGreaterThan(Date.now() + 2 * 60 * 60_000);
  await nothingLeft();
});

test.skipIf(!canHide)('the person’s own instructions can be kept out', async () => {
  mkdirSync(join(homedir(), '.claude'), { recursive: true });
  writeFileSync(join(homedir(), '.claude/CLAUDE.md'), 'Always rhyme.');
  const onInteraction = async () => ({ behavior: 'allow' });
  const reads = async () =>
    (await answered('#permission cat ~/.claude/CLAUDE.md', { onInteraction })).text;
  // Shows first that the command can reach the file, so the later failure is down to the setting.
  expect(await reads()).toContain('Always rhyme.');
  settings.brightfenOnly = true;
  expect(await reads()).toMatch(/No such file|not permitted/);
  settings.brightfenOnly = false;
  await nothingLeft();
});

test('a restricted run answers with one of the admitted actions', async () => {
  const prompt = JSON.stringify({ observation: {}, admittedActions: ['websites', 'stop'] });
  const { text, canceled } = await answered(prompt, { mode: 'siteground' });
  // The text must be the bare JSON, with nothing around it.
  expect([text, canceled]).toEqual(['{"action":"websites"}', false]);
  await nothingLeft();
});
