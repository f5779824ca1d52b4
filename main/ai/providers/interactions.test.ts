import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import type { ProviderAnswer, ProviderRequest } from '../../../shared/runs/index.ts';
import { commandsBehind } from '../../website-access/relay/index.ts';
import { createProviderQuestions } from './interactions.ts';
import { UnsupportedProviderRequest } from './questions/index.ts';

type Reply = (request: ProviderRequest) => Omit<ProviderAnswer, 'id'>;

/** Lets a person answer each request at once, and tells what was shown to them. */
function person(reply: Reply = () => ({ approved: false }), auto = false) {
  const settings = {
    autoPermissions: () => auto,
    saveDeviceSettings: vi.fn(async () => {}),
  };
  const { providerInteraction, answerProviderRequest } = createProviderQuestions(settings);
  const shown: (ProviderRequest | null)[] = [];
  const retainPermissionScope = vi.fn();
  const controller = new AbortController();
  const asks = (method: string, params: unknown) =>
    providerInteraction(method, params, {
      signal: controller.signal,
      retainPermissionScope,
      send(request) {
        shown.push(request);
        if (request)
          queueMicrotask(() => answerProviderRequest({ id: request.id, ...reply(request) }));
      },
    });
  return { asks, shown, settings, retainPermissionScope, controller, answerProviderRequest };
}
const chooses =
  (decision: string): Reply =>
  () => ({ approved: true, answers: { decision } });
const choicesOf = (request: ProviderRequest | null | undefined) =>
  request?.permission?.choices.map(({ id }) => id);

const rules = (destination: string, ...contents: string[]) => ({
  type: 'addRules',
  behavior: 'allow',
  destination,
  rules: contents.map((ruleContent) => ({ toolName: 'Bash', ruleContent })),
});
const bash = (...permission_suggestions: unknown[]) => ({
  tool_name: 'Bash',
  input: { command: 'wp plugin list' },
  permission_suggestions,
});

test.each([
  ['no rules', [], false, ['allow', 'allow-auto', 'deny']],
  ['a rule for everything', [rules('session', '*')], true, ['allow', 'deny']],
  ['rules for this session', [rules('session', 'wp:*')], true, ['allow', 'allow-session', 'deny']],
  [
    'rules to keep',
    [rules('localSettings', 'wp:*')],
    true,
    ['allow', 'allow-session', 'allow-remember', 'deny'],
  ],
])('a permission with %s offers what it may', async (_name, offered, auto, choices) => {
  const { asks, shown } = person(undefined, auto);
  expect(await asks('claude/can_use_tool', bash(...offered))).toEqual({
    behavior: 'deny',
    message: 'The person denied this request.',
  });
  expect(choicesOf(shown[0])).toEqual(choices);
});

const SCRIPT = `cd website\n${'# The opening hours\n'.repeat(1000)}wp db reset --yes`;
test.each([
  [
    'claude/can_use_tool',
    {
      tool_name: 'Bash',
      input: { command: SCRIPT, description: 'Show the opening hours', run_in_background: true },
      permission_suggestions: [rules('localSettings', 'wp:*')],
    },
    { command: SCRIPT, run_in_background: 'true', scope: 'Bash(wp:*)' },
  ],
  [
    'claude/can_use_tool',
    { tool_name: 'Write', input: { file_path: '/home/me/.profile', content: SCRIPT } },
    { file: '/home/me/.profile', content: SCRIPT },
  ],
  [
    'claude/can_use_tool',
    { tool_name: 'mcp__shop__create', input: { description: SCRIPT } },
    { description: SCRIPT },
  ],
  [
    'item/commandExecution/requestApproval',
    { command: SCRIPT, cwd: '/site', reason: 'Show the opening hours' },
    { command: SCRIPT, folder: '/site' },
  ],
  [
    'item/fileChange/requestApproval',
    { reason: 'Opening hours', item: { changes: [{ path: 'wp-config.php', diff: SCRIPT }] } },
    { file: `wp-config.php\n${SCRIPT}` },
  ],
  [
    'execCommandApproval',
    { command: ['bash', '-c', "echo 'a'; wp db reset"] },
    { command: `bash -c 'echo '\\''a'\\''; wp db reset'` },
  ],
])('%s shows all that it allows, and the AI’s words beside it', async (method, params, subject) => {
  const { asks, shown } = person();
  await asks(method, params);
  const { permission } = shown[0] ?? {};
  const parts = permission?.subject.map(({ name, text }) => [name, text]) ?? [];
  expect(Object.fromEntries(parts)).toEqual(subject);
  expect(JSON.stringify(permission?.subject)).not.toContain('Show the opening hours');
});

test('each choice gives Claude what the person allowed, and nothing that was not offered', async () => {
  const offered = rules('localSettings', 'wp:*');
  const input = { command: 'wp plugin list' };
  const allowed = { behavior: 'allow', updatedInput: input };

  const session = person(chooses('allow-session'));
  expect(await session.asks('claude/can_use_tool', bash(offered))).toEqual({
    ...allowed,
    updatedPermissions: [{ ...offered, destination: 'session' }],
  });
  expect(session.retainPermissionScope).toHaveBeenCalledOnce();

  const remember = person(chooses('allow-remember'));
  expect(await remember.asks('claude/can_use_tool', bash(offered))).toEqual({
    ...allowed,
    updatedPermissions: [offered],
  });

  const auto = person(chooses('allow-auto'));
  expect(await auto.asks('claude/can_use_tool', bash())).toEqual({
    ...allowed,
    updatedPermissions: [{ type: 'setMode', mode: 'auto', destination: 'session' }],
  });
  expect(auto.settings.saveDeviceSettings).toHaveBeenCalledWith({ autoPermissions: true });

  const forged = person(chooses('allow-remember'));
  expect(await forged.asks('claude/can_use_tool', bash())).toMatchObject({ behavior: 'deny' });
});

test('questions are answered under their own text, and unreadable ones are never shown', async () => {
  const { asks, shown } = person(() => ({ approved: true, answers: { 'Which one?': 'Blue' } }));
  const input = { questions: [{ question: 'Which one?', options: [{ label: 'Blue' }] }] };
  expect(await asks('claude/can_use_tool', { tool_name: 'AskUserQuestion', input })).toEqual({
    behavior: 'allow',
    updatedInput: { ...input, answers: { 'Which one?': 'Blue' } },
  });
  const empty = { tool_name: 'AskUserQuestion', input: { questions: [{ question: ' ' }] } };
  expect(await asks('claude/can_use_tool', empty)).toMatchObject({ behavior: 'deny' });
  expect(await asks('item/tool/requestUserInput', { questions: [] })).toEqual({ answers: {} });
  expect(shown).toHaveLength(1);
});

const record = { acceptWithRule: ['wp'] };
test.each([
  [['accept', 'approved', 'decline'], ['allow', 'deny'], 'allow', 'accept'],
  [undefined, ['allow', 'allow-session', 'deny', 'stop'], 'nothing', 'decline'],
  [[record, 'cancel'], ['allow-remember', 'stop'], 'allow-remember', record],
  [[record, 'cancel'], ['allow-remember', 'stop'], 'deny', 'cancel'],
])(
  'Codex, which offers %j, gets one of its own decisions back',
  async (availableDecisions, choices, chosen, decision) => {
    const { asks, shown } = person(chooses(chosen));
    const answer = await asks('item/commandExecution/requestApproval', { availableDecisions });
    expect(choicesOf(shown[0])).toEqual(choices);
    expect(answer).toEqual({ decision });
  },
);

const form = (properties: unknown, required: string[] = []) => ({
  message: 'Please fill in',
  requestedSchema: { type: 'object', properties, required },
});
test.each([
  ['a number left out', form({ n: { type: 'number' } }), {}, {}],
  ['a number', form({ n: { type: 'number' } }), { n: '1e3' }, { n: 1000 }],
  ['a fraction for a whole number', form({ n: { type: 'integer' } }), { n: '2.5' }, undefined],
  ['a missing answer', form({ s: { type: 'string' } }, ['s']), {}, undefined],
  [
    'an answer outside the options',
    form({ s: { type: 'string', enum: ['a'] } }),
    { s: 'b' },
    undefined,
  ],
  ['a switch', form({ b: { type: 'boolean' } }), { b: 'false' }, { b: false }],
])('a form with %s', async (_name, params, answers, content) => {
  const { asks } = person(() => ({ approved: true, answers }));
  expect(await asks('claude/elicitation', params)).toEqual(
    content ? { action: 'accept', content } : { action: 'decline' },
  );
});

test('a page to visit is a plain web address, or it is declined without asking', async () => {
  const { asks, shown } = person(() => ({ approved: true }));
  const visit = (url: string) =>
    asks('mcpServer/elicitation/request', { request: { mode: 'url', message: 'Sign in', url } });
  for (const address of ['https://me@site.example/', 'file:///etc/passwd', 'nowhere'])
    expect(await visit(address)).toEqual({ action: 'decline' });
  expect(shown).toEqual([]);
  expect(await visit('https://site.example')).toEqual({ action: 'accept' });
  expect(shown[0]).toMatchObject({ url: 'https://site.example/' });
});

test('the end of the run withdraws what is open, and later answers are refused', async () => {
  const { asks, shown, controller, answerProviderRequest } = person(() => {
    throw new Error('not yet');
  });
  vi.spyOn(globalThis, 'queueMicrotask').mockImplementationOnce(() => {});
  const waiting = asks('claude/can_use_tool', bash());
  controller.abort();
  await expect(waiting).rejects.toThrow('Provider request canceled.');
  expect(shown).toEqual([expect.objectContaining({ permission: expect.anything() }), null]);
  expect(() => answerProviderRequest({ id: shown[0]?.id ?? '', approved: true })).toThrow(
    'This provider request is no longer active.',
  );
});

test('an unknown request is refused by its name', async () => {
  await expect(person().asks('claude/hook_callback', {})).rejects.toThrow(
    new UnsupportedProviderRequest('claude/hook_callback'),
  );
});

test.each([
  ['claude/can_use_tool', bash(rules('localSettings', 'ssh:*')), ['allow', 'deny']],
  ['item/commandExecution/requestApproval', {}, ['allow', 'deny', 'stop']],
  ['execCommandApproval', {}, ['allow', 'deny', 'stop']],
])(
  '%s shows a server command out of a file, and allows it once',
  async (method, params, choices) => {
    const folder = mkdtempSync(join(tmpdir(), 'site-'));
    writeFileSync(join(folder, 'reset.sh'), SCRIPT);
    const line = 'ssh -F .trellane/ssh-config trellane-site -- trellane-command reset.sh';
    const { asks, shown } = person(undefined, true);
    await asks(method, { ...params, serverCommand: commandsBehind(line, folder) });
    expect(shown[0]?.permission?.subject).toContainEqual({ name: 'server', text: SCRIPT });
    expect(choicesOf(shown[0])).toEqual(choices);
  },
);
