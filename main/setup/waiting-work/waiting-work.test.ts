import { randomUUID } from 'node:crypto';
import { mkdtemp } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { siteCloneRequest } from '../../../shared/bridge/index.ts';
import type { RunInput } from '../../../shared/runs/index.ts';
import { signedIn } from '../../test-session.ts';
import type { Outcome } from '../launched-work/index.ts';
import { createWaitingWorks, newsOfWork } from './index.ts';

const selection = { provider: 'codex', model: 'small' } as const;
const clone = { kind: 'clone', resume: false } as const;
const study = { kind: 'study', resume: false } as const;
const workflow = {
  kind: 'workflow-start',
  operationId: randomUUID(),
  revision: 0,
  target: { mode: 'production', stagingSiteId: null, instructions: '' },
} as const;

/** One person's computer with two websites, whose copies and Studies end when the test says so. */
async function computer() {
  const org = randomUUID();
  const [bakery, orchard] = [randomUUID(), randomUUID()];
  const general = { orgId: org, chatId: randomUUID() };
  const messages: string[] = [];
  const runs: RunInput[] = [];
  const replies = new Set<string>();
  /** By conversation: how its last reply ended, where that has not failed. */
  const outcomes = new Map<string, Outcome>();
  const ai = { isAtLimit: false, begins: true };
  const colleagues = { areAtWork: false };
  /** By conversation: the work that goes on there. */
  const begun: { name: string; siteId: string; chatId: string; isDone: boolean }[] = [];
  const saved: { id: string; role: string; content: string }[] = [];
  const { session } = signedIn(async (path, method, body) => {
    if (path.endsWith('/messages') && method !== 'POST') return { messages: saved };
    const message = body as (typeof saved)[number];
    if (path.endsWith('/messages') && !saved.some(({ id }) => id === message.id)) {
      saved.push(message);
      messages.push(message.content);
    }
    const sites = [
      { id: bakery, name: 'Bakery' },
      { id: orchard, name: 'Orchard' },
    ];
    const phase = begun.some(({ name, isDone }) => name === 'study' && isDone) && 'complete';
    return path.endsWith('/snapshot')
      ? { sites }
      : path.endsWith('/deep')
        ? {
            ...progress,
            coverage: phase ? { phase, native: true, purpose: 'study', documents: [] } : null,
          }
        : { id: randomUUID() };
  });
  const workAt = (name: string, siteId: string) =>
    begun.find((one) => one.name === name && one.siteId === siteId);
  function begin(name: string, siteId: string) {
    const known = workAt(name, siteId);
    if (known) throw new Error(`${name} begins once more.`);
    const one = { name, siteId, chatId: randomUUID(), isDone: false };
    begun.push(one);
    replies.add(one.chatId);
    return one;
  }
  function end(name: string, { siteId }: { siteId: string }) {
    const one = workAt(name, siteId);
    if (!one) throw new Error(`No ${name} runs.`);
    one.isDone = true;
    replies.delete(one.chatId);
  }
  const folder = await mkdtemp(join(tmpdir(), 'waiting-'));
  const start = () =>
    createWaitingWorks({
      session: () => session,
      personalFolder: () => folder,
      isRunning: (id) => replies.has(id),
      isAnswering: (_org, chatId) => replies.has(chatId),
      isWorkedOn: async ({ siteId }) =>
        begun.some((one) => one.siteId === siteId && replies.has(one.chatId)),
      isAtLimit: () => ai.isAtLimit,
      outcomeOf: async ({ chatId }) =>
        replies.has(chatId) ? undefined : (outcomes.get(chatId) ?? 'failed'),
      conversationWhole: async () => {},
      words: (news) => newsOfWork('en', news),
      async startRun(run) {
        runs.push(run);
        if (ai.begins) saved.push({ id: run.runId, role: 'assistant', content: '' });
        // The app ends first.
        else await new Promise(() => {});
      },
      setups: {
        admitStart() {},
        async handle({ action, siteId }) {
          const one = action === 'start' ? begin('workflow', siteId) : workAt('workflow', siteId);
          const state = one?.isDone ? 'active' : 'preparing';
          const setup = one && { id: workflow.operationId, state, chatId: one.chatId };
          return { setup, running: replies.has(one?.chatId ?? '') } as never;
        },
        async goOnHeldUp({ siteId }) {
          if (colleagues.areAtWork) return undefined;
          end('workflow', { siteId });
          return { chatId: null };
        },
      },
      clones: {
        async handle(asked) {
          const { action, siteId } = siteCloneRequest.parse(asked);
          if (action === 'start') begin('clone', siteId);
          const one = workAt('clone', siteId);
          if (action === 'resume' && one) replies.add(one.chatId);
          const running = one !== undefined && replies.has(one.chatId);
          const ready = one?.isDone ?? false;
          const { chatId = null } = one ?? {};
          return { operationId: chatId, chatId, running, ready, state: 'working' } as never;
        },
      },
      studies: {
        async start({ siteId, resume }) {
          const { chatId } = (resume && workAt('study', siteId)) || begin('study', siteId);
          replies.add(chatId);
          return { id: chatId, chatId, title: 'Study', running: true };
        },
        async status({ siteId }) {
          const one = workAt('study', siteId);
          return one ? { ...one, title: 'Study', running: replies.has(one.chatId) } : null;
        },
      },
    });
  return {
    start,
    general,
    messages,
    runs,
    replies,
    outcomes,
    colleagues,
    ai,
    bakery: { orgId: org, siteId: bakery },
    orchard: { orgId: org, siteId: orchard },
    begun: () => begun.map(({ name, siteId }) => [name, siteId === bakery ? 'bakery' : 'orchard']),
    chatOf: (name: string, { siteId }: { siteId: string }) => workAt(name, siteId)?.chatId ?? '',
    end,
  };
}
const progress = {
  site: { study_method: null, study_revision: null, studied_at: null },
  canStudy: true,
  stages: [],
  run: null,
};

test('works begin after the reply that asked, one after the other, and its conversation is told once', async () => {
  const { start, general, messages, runs, replies, bakery, orchard, begun, end } = await computer();
  const runId = randomUUID();
  replies.add(runId);
  const asked = { runId, selection, tells: general };
  const before = start();
  await before.add(bakery, clone, asked);
  await before.add(bakery, clone, asked);
  await before.add(bakery, study, asked);
  await before.add(orchard, clone, asked);
  await before.look();
  expect(begun()).toEqual([]);

  // The reply fails, and the app with it.
  replies.clear();
  const app = start();
  await Promise.all([app.look(), app.look()]);
  await app.look();
  expect(begun()).toEqual([
    ['clone', 'bakery'],
    ['clone', 'orchard'],
  ]);
  end('clone', bakery);
  end('clone', orchard);
  await app.look();
  expect(begun().slice(2)).toEqual([['study', 'bakery']]);
  expect(runs).toEqual([]);

  end('study', bakery);
  replies.add(general.chatId);
  await app.look();
  expect(messages).toEqual([]);
  replies.clear();
  await app.look();
  await app.look();
  expect(messages).toEqual([
    [
      'Bakery: the copy on this computer is complete and proven.',
      'Bakery: the Study is complete.',
      'Orchard: the copy on this computer is complete and proven.',
      'Go on with the next step, if there is one.',
    ].join('\n'),
  ]);
  expect(runs).toMatchObject([{ ...general, selection }]);
  expect(await app.add(bakery, clone, asked)).toBe('done');
});

test('a conversation is told at once of a Study in two parts, and of what came between these', async () => {
  const { start, general, messages, replies, bakery, chatOf, end } = await computer();
  const app = start();
  const asked = { runId: randomUUID(), selection };
  await app.add(bakery, study, { ...asked, tells: general });
  await app.add(bakery, clone, { ...asked, tells: general });
  await app.look();
  replies.clear();
  await app.add(bakery, { ...study, resume: true }, asked);
  await app.look();
  end('clone', bakery);
  await app.look();
  expect([...replies]).toEqual([chatOf('study', bakery)]);
  end('study', bakery);
  await app.look();
  await app.look();
  expect(messages).toEqual([expect.stringMatching(/Study is complete.*\n.*copy on this computer/)]);
});

test('a conversation is told at once also of a setup that a colleague’s work has held up', async () => {
  const { start, general, messages, replies, colleagues, bakery, end } = await computer();
  const app = start();
  const asked = { runId: randomUUID(), selection };
  colleagues.areAtWork = true;
  await app.add(bakery, workflow, { ...asked, tells: general });
  await app.add(bakery, clone, { ...asked, tells: general });
  await app.look();
  replies.clear();
  const { operationId } = workflow;
  await app.add(bakery, { kind: 'workflow-held-up', operationId }, asked);
  await app.look();
  end('clone', bakery);
  await app.look();
  expect(messages).toEqual([]);

  colleagues.areAtWork = false;
  const later = start();
  await later.look();
  await later.look();
  expect(messages).toEqual([
    expect.stringMatching(/workflow is in force.*\n.*copy on this computer/),
  ]);
});

test('work waits while its AI is at a limit, also in its middle, and so does the conversation that is told', async () => {
  const { start, general, runs, replies, ai, bakery, begun, chatOf, end } = await computer();
  const app = start();
  ai.isAtLimit = true;
  await app.add(bakery, clone, { runId: randomUUID(), selection, tells: general });
  await app.look();
  expect(begun()).toEqual([]);
  ai.isAtLimit = false;
  await app.look();
  expect(begun()).toEqual([['clone', 'bakery']]);

  const chatId = chatOf('clone', bakery);
  ai.isAtLimit = true;
  replies.delete(chatId);
  await app.look();
  await app.look();
  expect(replies.size).toBe(0);
  ai.isAtLimit = false;
  await start().look();
  expect([...replies]).toEqual([chatId]);

  end('clone', bakery);
  ai.isAtLimit = true;
  await app.look();
  expect(runs).toEqual([]);
  ai.isAtLimit = false;
  await app.look();
  expect(runs).toMatchObject([general]);
});

test.each([
  { outcome: 'interrupted', goesOn: true },
  { outcome: 'canceled', goesOn: false },
  { outcome: 'complete', goesOn: false },
  { outcome: 'failed', goesOn: false },
] as const)(
  'work whose reply was $outcome when the app ended goes on, once: $goesOn',
  async ({ outcome, goesOn }) => {
    const { start, general, replies, outcomes, bakery, chatOf, end, messages } = await computer();
    const asked = { runId: randomUUID(), selection };
    const before = start();
    await before.add(bakery, study, { ...asked, tells: general });
    await before.look();
    const chatId = chatOf('study', bakery);
    // Its second part.
    replies.clear();
    await before.add(bakery, { ...study, resume: true }, asked);
    await before.look();
    expect([...replies]).toEqual([chatId]);

    replies.clear();
    outcomes.set(chatId, outcome);
    vi.useFakeTimers({ toFake: ['Date'] });
    onTestFinished(() => void vi.useRealTimers());
    const app = start();
    const lookLater = async () => {
      await app.look();
      vi.setSystemTime(Date.now() + 60_000);
      await app.look();
    };
    await lookLater();
    expect([...replies]).toEqual(goesOn ? [chatId] : []);

    // Now it has a question.
    replies.clear();
    outcomes.set(chatId, 'complete');
    await lookLater();
    expect([replies.size, messages]).toEqual([0, []]);
    end('study', bakery);
    await lookLater();
    expect(messages).toEqual([expect.stringContaining('Study is complete')]);
  },
);

test('a conversation that was told goes on, once, also where the app ended before its AI had begun', async () => {
  const { start, general, ai, bakery, end, messages, runs } = await computer();
  const before = start();
  await before.add(bakery, clone, { runId: randomUUID(), selection, tells: general });
  await before.look();
  end('clone', bakery);
  ai.begins = false;
  void before.look();
  await vi.waitFor(() => expect(runs).toHaveLength(1));
  ai.begins = true;
  for (const app of [start(), start()]) await app.look();
  expect(messages).toHaveLength(1);
  expect(runs.map(({ messageId }) => messageId)).toEqual([runs[0]?.messageId, runs[0]?.messageId]);
});

test('“Stop” withdraws what a reply has asked for, and what would follow on the work that it stops', async () => {
  const { start, general, replies, bakery, orchard, begun, chatOf, messages } = await computer();
  const app = start();
  const asked = { runId: randomUUID(), selection, tells: general };
  await app.add(bakery, clone, asked);
  await app.withdraw({ ...general, runId: asked.runId });
  await app.look();
  expect(begun()).toEqual([]);

  await app.add(bakery, clone, asked);
  await app.add(bakery, study, asked);
  await app.look();
  const chatId = chatOf('clone', bakery);
  await app.withdraw({ orgId: bakery.orgId, chatId, runId: randomUUID() });
  replies.clear();
  await app.look();
  expect(begun()).toEqual([['clone', 'bakery']]);

  await app.add(orchard, clone, asked);
  await app.withdrawAll('robin');
  await app.look();
  expect([begun().length, messages]).toEqual([1, []]);
});
