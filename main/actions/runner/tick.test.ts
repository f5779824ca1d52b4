/*
 * Runs single ticks of the Action loop against a fake desktop and checks what each returns: busy,
 * idle or a finished task. The helper wires a signed-in session with canned replies to an AI tool
 * that asks one question and holds its turn open until the test answers. Claims, pushed events and
 * window calls are recorded, so the tests can compare them with the runs and polling runs kept in
 * the shared state.
 */
import { randomUUID } from 'node:crypto';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import type { RunEvent } from '../../../shared/runs/index.ts';
import { createOpenQuestions } from '../../ai/open-questions/index.ts';
import { createState } from '../../base/state.ts';
import { signedIn } from '../../test-session.ts';
import { createWebsiteAccesses } from '../../website-access/access/index.ts';
import { createTaskTick } from './tick.ts';

/** A desktop with an Action on its way or none, whose AI tool asks the person before it does anything. */
function desktop(task: object | null, runsAi = true) {
  const state = createState();
  const pushed: RunEvent[] = [];
  // Gets one entry per claim request, holding how many polling runs were registered at that
  // moment. Its length therefore counts the claims.
  const polling: number[] = [];
  const showWindow = vi.fn();
  let answer = () => {};
  const request = { id: randomUUID(), message: 'Which colour?' };
  const { account } = signedIn(async (path) => {
    if (path.endsWith('/claim')) polling.push(state.pollingRuns.size);
    const name = path.slice(path.lastIndexOf('/') + 1);
    const session = { id: randomUUID(), userId: 'robin', chatId: randomUUID(), tools: [] };
    const context = { website: { name: 'Shop' }, documents: [] };
    // Replies are picked by the last path segment, so a path ending in /claim yields the task or
    // null. Any other unlisted segment gets an empty object.
    return (
      { claim: { task }, session: { ...session, context }, inputs: { inputs: [] } }[name] ?? {}
    );
  });
  const tick = createTaskTick({
    state,
    runsAi,
    session: account.session,
    appStart: async () => ({ id: randomUUID() }),
    accesses: createWebsiteAccesses({
      session: account.session,
      personalFolder: () => mkdtempSync(join(tmpdir(), 'person-')),
      startRelay: () => Promise.reject(new Error('There is no server.')),
    }),
    aiTools: {
      status: async () => ({ connected: true, models: [{ id: 'sonnet' }] }),
      knownModels() {},
      limits() {},
      async lookAgain() {},
      getProviderSession() {},
      retainProviderSession() {},
      forgetProviderSession() {},
      providerInteraction: (
        _method: string,
        _params: unknown,
        { send }: { send: (one: object) => void },
      ) =>
        new Promise<void>((resolve) => {
          // The resolver is stored before the question goes out, so an answer can be given as soon
          // as the request is seen.
          answer = resolve;
          send(request);
        }),
      async startTurn({
        onInteraction,
        onEvent,
      }: {
        onInteraction: (method: string) => Promise<void>;
        onEvent: (event: object) => void;
      }) {
        // Not awaited, so the turn starts at once while its done event waits for the person's
        // answer.
        void onInteraction('ask').then(() =>
          onEvent({ type: 'done', text: '{"summary":"Done"}', canceled: false }),
        );
      },
    },
    isLeft: (id: string) => id === 'left',
    questions: createOpenQuestions(() => true),
    workingRoot: () => mkdtempSync(join(tmpdir(), 'tick-')),
    push: (event: RunEvent) => pushed.push(event),
    showWindow,
  } as never);
  // The wrapper looks up the resolver at call time. Returning the variable itself would hand tests
  // the initial no-op, and the turn would never end.
  return { tick, account, state, pushed, polling, showWindow, request, answer: () => answer() };
}
const orgId = randomUUID();
const task = {
  id: randomUUID(),
  site_id: randomUUID(),
  title: 'Menu',
  details: '',
  priority: 'normal',
  acceptance: '',
  risks: '',
  status: 'in_progress',
  phase: 'qa',
  revision: 1,
  attempt: 'one',
  origin: 'human',
  source: { kind: 'skill', skill: { id: 's', name: 'S', version: 1 } },
  selection: { provider: 'claude-code', model: 'sonnet' },
  created_at: new Date().toISOString(),
};

test('looks for work only while the AI has none and the app goes on, and nobody is asked about looking', async () => {
  const { tick, account, state, pushed, polling } = desktop(null);
  // This run's id is not 'left', so it counts as the AI being at work and the tick stops before
  // claiming.
  state.runs.set('reply', { cancel() {}, settled: Promise.resolve() });
  expect(await tick({ orgId })).toEqual({ busy: true });
  state.runs.clear();
  // This one only waits for an answer.
  state.runs.set('left', { cancel() {}, settled: Promise.resolve() });
  expect(await tick({ orgId })).toEqual({ idle: true });
  state.runs.clear();
  // Of the two ticks so far only the second claimed, with its own polling run registered, hence
  // [1]. Both maps are empty again afterwards.
  expect([polling, state.runs.size, state.pollingRuns.size]).toEqual([[1], 0, 0]);
  expect(pushed).toEqual([{ runId: expect.any(String), type: 'done' }]);
  account.quit();
  expect(await tick({ orgId })).toEqual({ busy: true });
  expect(polling).toHaveLength(1);
});

test('a computer without AI tools takes up no Action', async () => {
  const { tick, polling } = desktop(task, false);
  expect(await tick({ orgId })).toEqual({ idle: true });
  // A task was there to be claimed, yet no claim was sent.
  expect(polling).toEqual([]);
});

test('brings a question to the person, and again to a window that was loaded anew', async () => {
  const { tick, state, pushed, showWindow, request, answer } = desktop(task);
  // Left unawaited because it cannot settle until answer() is called below.
  const work = tick({ orgId });
  await vi.waitFor(() => expect(pushed).toHaveLength(1));
  // Once the question is out, the work counts as a run and no longer as polling.
  expect([state.runs.size, state.pollingRuns.size]).toEqual([1, 0]);
  expect([...state.runs.values()].map(({ taskId }) => taskId)).toEqual([task.id]);
  expect(await tick({ orgId })).toEqual({ busy: true });
  const [runId] = state.runs.keys();
  const asker = { orgId, website: 'Shop', title: 'Menu' };
  const asked = { runId, type: 'provider-request', request: { ...request, asker } };
  // The second tick started nothing but pushed the open question again under the same run id,
  // without showing the window a second time.
  expect(pushed).toEqual([asked, asked]);
  expect(showWindow).toHaveBeenCalledOnce();
  answer();
  expect(await work).toEqual({ id: task.id, finished: true });
  expect(pushed.at(-1)).toEqual({ runId, type: 'done' });
});
