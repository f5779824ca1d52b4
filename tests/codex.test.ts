import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { createCodex, type ProviderRunOptions } from '../main/ai/providers/index.ts';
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
const codex = createCodex(parts);
const selection = { provider: 'codex', model: 'gpt-5.1-codex' } as const;
const say = (prompt: string, options: Partial<ProviderRunOptions> = {}) =>
  runTurn(codex, { selection, cwd: join(folder, 'work'), prompt, ...options });
const answered = async (prompt: string, options?: Partial<ProviderRunOptions>) =>
  (await say(prompt, options)).result;
const nothingLeft = () => vi.waitFor(() => expect(running()).toEqual([]));

test('one press signs in to ChatGPT, another out, and the models come from every page', async () => {
  expect(await codex.status()).toMatchObject({
    installed: true,
    connected: false,
    label: 'Sign in to Codex with ChatGPT',
    models: [],
  });
  await expect(say('Hello')).rejects.toThrow('Connect your ChatGPT account in Settings first.');
  const stopped = new AbortController();
  const impatient = createCodex({ ...parts, openBrowser: async () => stopped.abort() });
  await expect(impatient.signIn(stopped.signal)).rejects.toThrow('Sign-in canceled.');

  await codex.signIn(new AbortController().signal);
  await codex.signOut();
  expect(await codex.status()).toMatchObject({ connected: false });
  await codex.signIn(new AbortController().signal);
  const status = await codex.status();
  expect(status).toMatchObject({
    connected: true,
    canSignOut: true,
    accountEmail: 'codex@stand-in.example',
    version: '0.161.0',
  });
  expect(status.models.map(({ label }) => label)).toEqual(['GPT-5.1 Codex', 'GPT-5.1 Codex-Mini']);
  await expect(codex.status(AbortSignal.abort())).rejects.toThrow();
  await nothingLeft();
});

test('a second message goes to the same thread, which remembers the first', async () => {
  const first = await say('What is this?', { session: session('', 'm1') });
  const { text, ...end } = await first.result;
  expect(end).toEqual({ canceled: false, error: undefined });
  expect(text).toContain('I am the stand-in for Codex');
  expect(text).not.toContain('not for you');
  const [process] = running();

  const second = await say('the whole conversation', { session: session('m1', 'm2', 'And now?') });
  expect((await second.result).text).toContain('Before that you wrote: “What is this?”');
  expect(running()).toEqual([process]);
  const usage = second.events.find((event) => event.type === 'usage')?.usage;
  expect(usage?.outputTokens).toBe(Math.ceil((await second.result).text.length / 4));

  const elsewhere = await answered('Anew', { session: session('other', 'm3') });
  expect(elsewhere.text).not.toContain('Before that');
  parts.sessions.clearProviderSessions();
  await nothingLeft();
});

test.each([
  [{ model: 'gone' }, /no longer available in Codex/],
  [{ effort: 'extreme' }, 'Choose an available reasoning level for this model.'],
])('a turn with %j does not start', async (choice, sentence) => {
  const kept = { session: session('', 'm1') };
  await answered('Hello', kept);
  const chosen = { selection: { ...selection, ...choice }, session: session('m1', 'm2') };
  await expect(say('Hello', chosen)).rejects.toThrow(sentence);
  await nothingLeft();
});

test('the app’s tools answer, and what the agent draws arrives as a picture', async () => {
  const commandLines: string[] = [];
  const call = vi.fn(async (_name: string, args: unknown) => {
    commandLines.push(...running());
    return { user: 'Robin', args };
  });
  const tools: ToolGroup = {
    definitions: [{ name: 'trellane_account', description: 'Reads', inputSchema: {} }],
    call,
  };
  const work = ['#tool trellane_account {"a":1}', '#tool trellane_secret', '#image A blue door'];
  const { result, events } = await say(work.join('\n'), {
    tools,
    nativeContext: 'Between us',
  });
  const { text } = await result;
  expect(text).toMatch(/^trellane_account answered: {"user":"Robin","args":{"a":1}}\n/);
  expect(text).toContain('refused: unsupported call: trellane_secret');
  expect(call).toHaveBeenCalledOnce();
  expect(commandLines).toHaveLength(1);
  expect(commandLines.join()).not.toContain('Between us');
  const steps = events.filter((event) => event.type === 'activity');
  expect(steps.map(({ name, state }) => `${name} ${state}`)).toEqual(
    ['dynamicToolCall', 'imageGeneration'].flatMap((name) => [
      `${name} running`,
      `${name} complete`,
    ]),
  );
  const [picture, ...more] = events.filter((event) => event.type === 'image');
  expect(picture?.dataUrl).toMatch(/^data:image\/png;base64,iVBOR/);
  expect(more).toEqual([]);
  await nothingLeft();
});

test('Codex does what the person permits, and takes their answers', async () => {
  const { onInteraction, unused } = person(settings, ['allow-session', 'Green', 'deny', 'allow']);
  const work = [
    '#permission echo allowed > made.txt',
    '#question Which colour? Blue, Green',
    '#permission touch refused.txt',
    '#edit made.txt edited',
  ];
  const { text } = await answered(work.join('\n'), { onInteraction });
  expect(text).toContain('You chose: Green\n');
  expect(text).toContain('You refused the command.\n');
  expect(readFileSync(join(folder, 'work/made.txt'), 'utf8')).toBe('allowed\nedited\n');
  expect(existsSync(join(folder, 'work/refused.txt'))).toBe(false);
  expect(unused).toEqual([]);

  const stops = person(settings, ['stop']).onInteraction;
  expect(await answered('#permission ls', { onInteraction: stops })).toMatchObject({
    canceled: true,
    error: undefined,
  });
  await nothingLeft();
});

test('what Codex’s sandbox refuses it does with a permission, and the like of it without another', async () => {
  const { onInteraction, unused } = person(settings, ['allow-remember', 'allow', 'stop']);
  const work = ['#command touch one.txt', '#command touch two.txt', '#command mkdir three'];
  await answered(work.join('\n'), { onInteraction });
  expect(await answered('#command touch four.txt', { onInteraction })).toMatchObject({
    canceled: true,
    error: undefined,
  });
  const made = ['one.txt', 'two.txt', 'three', 'four.txt'];
  expect(made.filter((name) => existsSync(join(folder, 'work', name)))).toEqual(made.slice(0, 3));
  expect(unused).toEqual([]);
  await nothingLeft();
});

test('a stop ends the reply at once, and what it had started', async () => {
  const controller = new AbortController();
  const { signal } = controller;
  const { result } = await say(`#command sleep 600; : ${folder}`, { signal });
  await expect.poll(() => running().join()).toContain('sleep 600');
  controller.abort();
  expect(await result).toMatchObject({ canceled: true, error: undefined });
  await nothingLeft();
});

test('a stop before Codex has taken the turn on ends it without a reply', async () => {
  for (const milliseconds of [0, 150, 400]) {
    const onEvent = vi.fn();
    const signal = AbortSignal.timeout(milliseconds);
    const starting = codex.startTurn({ selection, cwd: folder, prompt: '#slow', signal, onEvent });
    const started = await starting.then(
      () => true,
      () => false,
    );
    if (!started) expect(onEvent).not.toHaveBeenCalled();
    await nothingLeft();
  }
});

test.each([
  ['#crash', 'Codex stopped before completing this request.'],
  [
    '#limit',
    'Your ChatGPT plan has reached its usage limit. Wait until it resets, or choose another model, then resume.',
  ],
])('%s ends the reply with a sentence', async (word, sentence) => {
  const message = `#command (sleep 600; : ${folder}) > /dev/null 2>&1 &\n${word}`;
  expect(await answered(message)).toMatchObject({ canceled: true, error: sentence });
  await nothingLeft();
});

testReplyEnds({ say, parts, running, nothingLeft });

test.skipIf(!canHide)('the person’s own instructions can be kept out', async () => {
  mkdirSync(join(homedir(), '.codex'));
  writeFileSync(join(homedir(), '.codex/AGENTS.md'), 'Always rhyme.');
  const reads = async () => (await answered('#command cat ~/.codex/AGENTS.md')).text;
  expect(await reads()).toContain('Always rhyme.');
  settings.brightfenOnly = true;
  expect(await reads()).not.toContain('Always rhyme.');
  settings.brightfenOnly = false;
  await nothingLeft();
});

test('a restricted run answers with an admitted action, and may do nothing else', async () => {
  const mode = 'siteground';
  const prompt = JSON.stringify({ observation: {}, admittedActions: ['websites', 'stop'] });
  const { text, canceled } = await answered(prompt, { mode });
  expect([text, canceled]).toEqual(['{"action":"websites"}', false]);
  expect(await answered('#command touch reached.txt', { mode })).toMatchObject({
    canceled: true,
    error: 'Codex stopped after an unsupported event (commandExecution). Your progress is saved.',
  });
  expect(existsSync(join(folder, 'work/reached.txt'))).toBe(false);
  await nothingLeft();
});
