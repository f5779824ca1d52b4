import { mkdtempSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import type { ProviderSessions } from '../sessions.ts';
import {
  codexArguments,
  inheritedByShells,
  personalCodexSetupOff,
  shellsKeep,
} from './configuration.ts';
import type { CodexConnection } from './connection.ts';
import { codexTurnFailure } from './failure.ts';
import { codexGeneratedImage } from './generated-image.ts';
import { personalInstructionSources } from './isolation.ts';
import { codexOutput } from './output.ts';
import { unsupportedItem } from './restricted-items.ts';
import { signInPage } from './sign-in.ts';
import { codexStatus } from './status.ts';
import { startThread } from './thread.ts';
import { codexTokenCounter } from './token-counter.ts';
import { CodexTurn } from './turn.ts';

test('a restricted run gets its settings on the command line, and its tools when it has some', () => {
  expect(codexArguments({ project: true, native: true })).toEqual(['app-server', '--stdio']);
  const switches = (project: boolean) =>
    codexArguments({ project, native: false }).filter((text) => text.startsWith('features.'));
  expect(switches(false).filter((text) => text.endsWith('=false'))).toHaveLength(35);
  const withTools = switches(true);
  expect(withTools.filter((text) => text.endsWith('=false'))).toHaveLength(32);
  for (const name of ['code_mode', 'code_mode_host', 'tool_search'])
    expect(withTools.filter((text) => text.startsWith(`features.${name}=`))).toEqual([
      `features.${name}=true`,
    ]);
  expect(codexArguments({ project: false, native: false })).toContain('approval_policy="never"');
});

test('each of the person’s own tool servers and plugins is switched off', () => {
  const mcp_servers = { notes: { command: 'notes' }, designs: { url: 'https://a.example' } };
  expect(personalCodexSetupOff({ mcp_servers, plugins: { helper: {} } })).toMatchObject({
    mcp_servers: {
      notes: { enabled: false, command: '' },
      designs: { enabled: false, url: '' },
    },
    plugins: { helper: { enabled: false } },
  });
  expect(personalCodexSetupOff({ plugins: [] })).toMatchObject({ mcp_servers: {}, plugins: {} });
});

test.each([
  [{}, undefined],
  [{ shell_environment_policy: { inherit: 'core', include_only: [] } }, undefined],
  [{ shell_environment_policy: { include_only: ['PATH'] } }, ['PATH', 'OWN']],
])('what shells need passes a person’s %j', (config, only) => {
  const kept = shellsKeep({ OWN: 'proof' }, config);
  expect(kept['shell_environment_policy.set.OWN']).toBe('proof');
  expect(kept['shell_environment_policy.include_only']).toEqual(only);
});

test.each([
  [{}, undefined],
  [{ inherit: 'all', set: { A: '1' } }, undefined],
  [{ include_only: ['PATH'] }, ['PATH', 'OWN']],
  [{ inherit: 'none', set: { A: '1' } }, ['A', 'OWN']],
  [
    { inherit: 'core', set: { A: '1' }, include_only: ['*path', 'h?me', 'A'] },
    ['HOME', 'PATH', 'A', 'OWN'],
  ],
])('in a terminal the shells of a person with %j inherit one name more', (policy, only) => {
  const told = inheritedByShells(['OWN'], { shell_environment_policy: policy });
  expect(told['shell_environment_policy.include_only']).toEqual(only);
  expect(told['shell_environment_policy.inherit']).toBe(only && 'all');
});

test.each([
  [undefined, ['(not reported)']],
  [['/site/AGENTS.md', '/site/docs/a.md'], []],
  [
    ['/site', '/home/me/AGENTS.md'],
    ['/site', '/home/me/AGENTS.md'],
  ],
])('instructions read from %j', (sources, personal) => {
  expect(personalInstructionSources(sources, '/site')).toEqual(personal);
});

test('a Codex that does not say what it has read works, but not where that matters', async () => {
  const request = async () => ({ thread: { id: 'one' }, model: 'm' });
  const connection = { request } as Partial<CodexConnection> as CodexConnection;
  const { signal } = new AbortController();
  const selection = { provider: 'codex', model: 'm' } as const;
  const options = { selection, cwd: '/work', prompt: '', signal, onEvent() {} };
  expect(await startThread(connection, options, 'native', 'm')).toMatchObject({ id: 'one' });
  await expect(startThread(connection, options, 'isolated', 'm')).rejects.toThrow(
    'Codex loaded your own instructions',
  );
});

test('a person reads what a step would do also where Codex asks before the app knows the turn', async () => {
  const connection = {} as CodexConnection;
  const onInteraction = vi.fn(async () => ({ decision: 'accept' }));
  const { signal } = new AbortController();
  const selection = { provider: 'codex', model: 'm' } as const;
  const options = { selection, cwd: '/work', prompt: '', signal, onEvent() {}, onInteraction };
  const sessions = {} as ProviderSessions;
  new CodexTurn({ connection, options, kind: 'native', sessions, thread: undefined });
  const item = { id: 'edit', type: 'fileChange', changes: [{ path: 'notes.txt', diff: '+Rye' }] };
  connection.onNotification?.('item/started', { item });
  await connection.onRequest?.('item/fileChange/requestApproval', { itemId: 'edit' });
  expect(onInteraction.mock.lastCall).toMatchObject([expect.any(String), { item }]);
});

test('only this turn’s tokens count, cached ones apart, and each total is told once', () => {
  const { take } = codexTokenCounter();
  const usage = (inputTokens: number, cachedInputTokens: number, outputTokens: number) => ({
    inputTokens,
    cachedInputTokens,
    outputTokens,
  });
  const first = { tokenUsage: { total: usage(150, 40, 30), last: usage(50, 60, 10) } };
  expect(take({})).toBeUndefined();
  expect(take(first)).toEqual({ inputTokens: 0, cachedInputTokens: 40, outputTokens: 10 });
  expect(take(first)).toBeUndefined();
  expect(take({ tokenUsage: { total: usage(190, 60, 35) } })).toMatchObject({ outputTokens: 15 });
});

test('a reply is made of its messages in the order in which they began', () => {
  const texts: string[] = [];
  const { read } = codexOutput(
    {
      selection: { provider: 'codex', model: 'm' },
      cwd: '/',
      prompt: '',
      signal: new AbortController().signal,
      onEvent: (event) => event.type === 'text' && texts.push(event.text),
    },
    'native',
  );
  const delta = (itemId: string, text: string) =>
    read('item/agentMessage/delta', { itemId, delta: text }, 'turn');
  delta('a', 'On');
  delta('b', 'Two');
  read('item/completed', { item: { id: 'a', type: 'agentMessage', text: 'One' } }, 'turn');
  delta('a', '!');
  expect(texts).toEqual(['On', 'On\n\nTwo', 'One\n\nTwo', 'One!\n\nTwo']);
});

test.each([
  [{ codexErrorInfo: { usageLimitExceeded: {} } }, /reached its usage limit/],
  [{ codexErrorInfo: 'modelNotFound' }, /not available to your account/],
  [{ codexErrorInfo: 'toString' }, /could not finish this response/],
  [null, /could not finish this response/],
])('a turn that fails with %j', (error, sentence) => {
  expect(codexTurnFailure(error)).toMatch(sentence);
});

const discovery = { type: 'mcpToolCall', server: 'codex', tool: 'list_mcp_resources' };
test.each([
  [{ type: 'reasoning' }, false, undefined],
  [{ type: 'dynamicToolCall' }, true, undefined],
  [{ type: 'dynamicToolCall' }, false, 'dynamicToolCall'],
  [{ type: 'tool2' }, true, 'unknown'],
  [{ ...discovery, arguments: { cursor: null } }, true, undefined],
  [{ ...discovery, arguments: { cursor: null } }, false, 'mcpToolCall'],
  [{ ...discovery, arguments: { server: 'notes' } }, true, 'mcpToolCall'],
])('a restricted run that does %j', (item, withTools, unsupported) => {
  expect(unsupportedItem(item, withTools)).toBe(unsupported);
});

test('a drawn picture is a PNG, sent along or inside the working folder', () => {
  const png = Buffer.from('89504e470d0a1a0a00', 'hex');
  const dataUrl = `data:image/png;base64,${png.toString('base64')}`;
  const folder = mkdtempSync(join(tmpdir(), 'work-'));
  const outside = join(mkdtempSync(join(tmpdir(), 'other-')), 'secret.png');
  for (const file of [outside, join(folder, 'drawn.png')]) writeFileSync(file, png);
  symlinkSync(outside, join(folder, 'link.png'));
  const picture = (item: object) => codexGeneratedImage({ ...item }, folder);
  expect(picture({ result: png.toString('base64') })).toBe(dataUrl);
  expect(picture({ savedPath: 'drawn.png' })).toBe(dataUrl);
  for (const savedPath of [outside, 'link.png', 'none.png'])
    expect(picture({ savedPath })).toBeUndefined();
  expect(picture({ result: 'R0lGODlh' })).toBeUndefined();
});

test('a person signs in only on a page of Codex’s maker', () => {
  const page = (authUrl: string) => () => signInPage({ type: 'chatgpt', authUrl });
  expect(page('https://auth.openai.com/start?a=1')()).toBe('https://auth.openai.com/start?a=1');
  for (const address of [
    'http://auth.openai.com/',
    'https://auth.openai.com.example/',
    'https://auth.openai.com:8443/',
    'https://me@auth.openai.com/',
    'nowhere',
  ])
    expect(page(address)).toThrow();
});

test('an account counts as connected even when its models cannot be read', async () => {
  const close = vi.fn();
  const request = async (method: string) => {
    if (method === 'account/read') return { account: { type: 'chatgpt', email: 'a@b.example' } };
    return { data: [{ model: 'not a model' }], nextCursor: null };
  };
  const connection = { request, close } as Partial<CodexConnection> as CodexConnection;
  const connections = {
    findCodex: async () => '/codex',
    codexVersion: async () => '0.161.0',
    connect: async () => connection,
    openCodex: async () => connection,
  };
  expect(await codexStatus(connections, '/')).toMatchObject({
    connected: true,
    canSignOut: true,
    label: 'Could not check Codex. Check your login and try again.',
    models: [],
    mayComeBack: true,
  });
  expect(close).toHaveBeenCalled();
});
