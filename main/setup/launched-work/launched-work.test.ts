import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { chmod, link, mkdtemp, readdir, readFile, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { RunInput } from '../../../shared/runs/index.ts';
import { CloudRequestError } from '../../base/errors/index.ts';
import { signedIn } from '../../test-session.ts';
import { createAiProcesses, type WorkLaunch } from './index.ts';

interface Chat {
  id: string;
  site_id: string | null;
  title: string;
  user_id: string;
  created_at: string;
}
interface Message {
  id: string;
  role: string;
  status: string;
  content?: string;
}

/** One person's computer, and a cloud that keeps conversations. */
async function computer() {
  const orgId = randomUUID();
  const siteId = randomUUID();
  const deviceId = randomUUID();
  const folder = join(await mkdtemp(join(tmpdir(), 'processes-')), 'ai-processes');
  const chats: Chat[] = [];
  const messages = new Map<string, Message[]>();
  const live = new Set<string>();
  const runs: RunInput[] = [];
  const website = { isClosed: false };

  async function api(path: string, method = 'GET', body?: unknown) {
    const chatId = /\/chats\/([^/]+)\/messages$/.exec(path)?.[1];
    const seen = website.isClosed ? [] : chats;
    if (path.endsWith('/snapshot'))
      return { chats: seen, sites: website.isClosed ? [] : [{ id: siteId }] };
    if (chatId && !seen.some(({ id }) => id === chatId))
      throw new CloudRequestError('This conversation is not available.', 404);
    if (path.endsWith('/chats')) {
      const { title } = body as Chat;
      const chat = addChat({ title });
      return chat;
    }
    const saved = messages.get(chatId ?? '') ?? [];
    if (method === 'POST') messages.set(chatId ?? '', [...saved, body as Message]);
    return { messages: saved };
  }
  function addChat(chat: Partial<Chat>) {
    const added = {
      id: randomUUID(),
      site_id: siteId,
      title: 'Study',
      user_id: 'robin',
      created_at: new Date().toISOString(),
      ...chat,
    };
    chats.push(added);
    return added;
  }
  const { account } = signedIn(api);
  const start = () =>
    createAiProcesses({
      folder,
      deviceId: async () => deviceId,
      hasFileModes: true,
      session: account.session,
      isAnswering: (_org, chatId) => live.has(chatId),
    });
  const launch: WorkLaunch = {
    process: 'website-study',
    skill: 'brightfen-study',
    title: 'Study',
    orgId,
    siteId,
    operationId: randomUUID(),
    selection: { provider: 'codex', model: 'small' },
    message: (kind) => `Please ${kind}`,
    async startRun(run) {
      runs.push(run);
      live.add(run.chatId);
    },
  };
  return {
    start,
    launch,
    folder,
    chats,
    addChat,
    messages,
    live,
    runs,
    website,
    signIn: (id: string | undefined) => {
      account.confirm(id, id ?? '');
    },
    /** The reply ends, and says so in its conversation. */
    reply(chatId: string, status: string) {
      live.delete(chatId);
      messages.get(chatId)?.push({ id: randomUUID(), role: 'assistant', status });
    },
  };
}

test('a launch that is repeated sends its task once and starts one reply', async () => {
  const { start, launch, runs, messages, chats } = await computer();
  const processes = start();
  const [first] = await Promise.all([processes.launch(launch), processes.launch(launch)]);
  await start().launch(launch);
  expect(first.status).toBe('running');
  expect([runs.length, chats.length]).toEqual([1, 1]);
  expect(messages.get(chats[0]?.id ?? '')).toMatchObject([{ content: 'Please launch' }]);
});

test.each([
  { said: undefined, outcome: 'interrupted' },
  { said: 'canceled', outcome: 'interrupted' },
  { said: 'failed', outcome: 'failed' },
  { said: 'complete', outcome: 'complete' },
])('the next start finds out that a lost reply was $outcome', async ({ said, outcome }) => {
  const { start, launch, runs, live, reply } = await computer();
  const { record } = await start().launch(launch);
  live.clear();
  if (said) reply(record.chatId ?? '', said);
  const after = await start().launch({ ...launch, resume: 'interrupted' });
  expect(after.record.turns[0]).toMatchObject({ state: 'settled', outcome });
  expect(runs.length).toBe(outcome === 'interrupted' ? 2 : 1);
});

test('work that its person has gone on with in its conversation can be interrupted there', async () => {
  const { start, launch, reply, messages, runs } = await computer();
  await start().launch(launch);
  const [{ orgId, chatId }] = runs as [RunInput];
  const outcome = () => start().outcomeOf(orgId, chatId);
  reply(chatId, 'complete');
  expect(await outcome()).toBe('complete');
  messages.get(chatId)?.push({ id: randomUUID(), role: 'user', status: 'complete' });
  expect(await outcome()).toBe('interrupted');
  reply(chatId, 'canceled');
  expect(await outcome()).toBe('interrupted');
});

test('a reply that hangs at its start knows its process, can be stopped, and is tried again', async () => {
  const { start, launch, runs, messages } = await computer();
  const processes = start();
  const toolStarts = new AbortController();
  const launched = processes.launch({
    ...launch,
    async startRun(run) {
      runs.push(run);
      const owner = await processes.forChat(run.orgId, run.chatId);
      expect(owner?.operationId).toBe(launch.operationId);
      if (!toolStarts.signal.aborted) await once(toolStarts.signal, 'abort');
      toolStarts.signal.throwIfAborted();
    },
  });
  await expect.poll(() => runs.length).toBe(1);
  const [{ orgId, chatId, runId, messageId }] = runs as [RunInput];
  const stopped = processes.stopRequested(orgId, chatId, runId);
  toolStarts.abort(new Error('Stopped.'));
  expect(await launched).toMatchObject({ status: 'stopped' });
  await stopped;

  await processes.launch({ ...launch, resume: true });
  expect(runs[1]).toMatchObject({ chatId, messageId });
  expect(runs[1]?.runId).not.toBe(runId);
  expect(messages.get(chatId)).toHaveLength(1);
});

test('only the person’s own Stop cancels, however soon the reply ends after it', async () => {
  const { start, launch, reply, runs } = await computer();
  const processes = start();
  const outcomes: unknown[] = [];
  for (const isStopped of [true, false]) {
    await processes.launch({ ...launch, resume: true });
    const { orgId, chatId, runId } = runs.at(-1) as RunInput;
    reply(chatId, 'canceled');
    if (isStopped) void processes.stopRequested(orgId, chatId, runId);
    await processes.settle(orgId, chatId, runId, 'canceled');
    outcomes.push((await processes.read(launch))?.turns.at(-1)?.outcome);
  }
  expect(outcomes).toEqual(['canceled', 'interrupted']);
});

test.each([
  { state: 'after its reply', isAnswered: true },
  { state: 'in the middle of its reply', isAnswered: false },
])(
  'work whose conversation was removed $state begins anew once somebody wants it',
  async (gone) => {
    const { start, launch, runs, live, reply, chats, messages } = await computer();
    const { record } = await start().launch(launch);
    const lost = record.chatId ?? '';
    if (gone.isAnswered) {
      reply(lost, 'complete');
      await start().launch(launch);
    }
    live.clear();
    chats.length = 0;
    expect((await start().launch(launch)).status).toBe('settled');
    const { chatId } = (await start().launch({ ...launch, resume: true })).record;
    expect(chats.map(({ id }) => id)).toEqual([chatId]);
    expect(messages.get(chatId ?? '')).toMatchObject([{ content: 'Please launch' }]);
    expect(runs).toMatchObject([{ chatId: lost }, { chatId }]);
  },
);

test('a conversation that is only closed to its person stays that of the work', async () => {
  const { start, launch, reply, website } = await computer();
  const { record } = await start().launch(launch);
  reply(record.chatId ?? '', 'complete');
  const again = () => start().launch({ ...launch, resume: true });
  website.isClosed = true;
  await expect(again()).rejects.toThrow('not available');
  website.isClosed = false;
  expect((await again()).record.chatId).toBe(record.chatId);
});

test('a conversation whose making was never answered is found again', async () => {
  const { start, launch, addChat, messages, chats } = await computer();
  const ago = (milliseconds: number) => new Date(Date.now() - milliseconds).toISOString();
  const others = [{ title: 'Menu' }, { user_id: 'kim' }, { site_id: null }];
  for (const other of others) addChat({ created_at: ago(5), ...other });
  addChat({ created_at: ago(121_000) });
  messages.set(addChat({ created_at: ago(9) }).id, [{ id: '1', role: 'user', status: 'complete' }]);
  const lost = addChat({ created_at: ago(60_000) });
  expect((await start().launch(launch)).record.chatId).toBe(lost.id);
  expect(chats).toHaveLength(6);
});

test('of two pieces of work in one conversation the later one owns it, for its person alone', async () => {
  const { start, launch, live, signIn } = await computer();
  const { record } = await start().launch(launch);
  const { orgId, chatId } = record as { orgId: string; chatId: string };
  live.clear();
  await new Promise((resolve) => setTimeout(resolve, 5));
  const next = { ...launch, process: 'website-workflow-setup', chatId };
  await start().launch(next);
  const processes = start();
  expect((await processes.forChat(orgId, chatId))?.process).toBe(next.process);
  signIn('kim');
  expect(await processes.forChat(orgId, chatId)).toBeUndefined();
  signIn(undefined);
  await expect(processes.launch(launch)).rejects.toThrow('Sign in before starting this work.');
});

test('a long story makes way for its next turn', async () => {
  const { start, launch, folder, live } = await computer();
  const { record } = await start().launch(launch);
  live.clear();
  const settled = { ...record.turns[0], state: 'settled', outcome: 'complete' };
  const turns = Array.from({ length: 200 }, () => ({ ...settled, messageId: randomUUID() }));
  await writeFile(join(folder, `${record.key}.json`), JSON.stringify({ ...record, turns }));
  const after = await start().launch({ ...launch, resume: true });
  expect(after.status).toBe('running');
  expect(after.record.turns.slice(0, -1)).toEqual(turns.slice(1));
});

test.each([
  ['opened to a group', (folder: string) => chmod(folder, 0o750), 'directory needs attention'],
  [
    'with a record that another name shares',
    (folder: string, file: string) => link(file, join(folder, 'other')),
    'record needs attention',
  ],
  [
    'with a record that has grown too large',
    async (_folder: string, file: string) =>
      writeFile(file, (await readFile(file, 'utf8')).padEnd(65_537)),
    'record needs attention',
  ],
])('a folder %s is refused and left alone', async (_case, damage, reason) => {
  const { start, launch, folder, live } = await computer();
  const { record } = await start().launch(launch);
  live.clear();
  const file = join(folder, `${record.key}.json`);
  await damage(folder, file);
  const before = await readdir(folder);
  await expect(start().launch(launch)).rejects.toThrow(reason);
  expect(await readdir(folder)).toEqual(before);
});
