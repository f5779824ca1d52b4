/*
 * Runs the workflow setups against a made-up computer: a cloud that lives in a few variables, a
 * Local app that only records what it is asked, and replies that begin but never run a model. Each
 * test gets its own from `computer`, drives it through `ask` and `start` as the app would or
 * through `tool` as the agent would, and then looks at the recorded chats, runs, requests and
 * steps. A reply counts as running from `startRun` until `end` is called or the test clears
 * `live`, and several tests depend on that state.
 */
import { randomUUID } from 'node:crypto';
import { mkdir, mkdtemp, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, test, vi } from 'vitest';
import type { WorkflowSetupRequest } from '../../../shared/bridge/index.ts';
import type { Delivery, DeliverySetup } from '../../../shared/cloud/index.ts';
import type { RunInput } from '../../../shared/runs/index.ts';
import { CloudRequestError, WorkflowSetupEnded } from '../../base/errors/index.ts';
import {
  LocalRuntimeAccessLost,
  type LocalWordPress,
  preparedFolder,
} from '../../local/app/index.ts';
import { signedIn } from '../../test-session.ts';
import { createAiProcesses } from '../launched-work/index.ts';
import { createWorkflowSetups } from './index.ts';

const selection = { provider: 'codex', model: 'small' } as const;
const direct: Delivery = { mode: 'production', stagingSiteId: null, instructions: '' };
const overStaging: Delivery = { ...direct, mode: 'staging' };

/** One person's computer, and a cloud that holds one website's setup. */
async function computer(refusals: Record<string, Error> = {}) {
  const website = { orgId: randomUUID(), siteId: randomUUID() };
  const deviceId = randomUUID();
  const chats: { id: string; title: string; messages: { content: string }[] }[] = [];
  // The conversations in which a reply is running. Clearing it ends the reply without settling the
  // setup, whereas `end` does both.
  const live = new Set<string>();
  const runs: RunInput[] = [];
  // Requests other than GET in their order, as the last part of the address and the action, such
  // as `setup attach`, or just `record-assessment` where there is no action.
  const sent: string[] = [];
  let setup: DeliverySetup | null = null;
  // Typed as unknown so that a test can also have the cloud answer without a usable value.
  let waitingForResponses: unknown = false;

  async function api(path: string, method = 'GET', body?: unknown): Promise<unknown> {
    const [address = ''] = path.split('?');
    const name = address.slice(address.lastIndexOf('/') + 1);
    // `Object(undefined)` is an empty object, so the fields can be read for requests without a
    // body too.
    const fields = Object(body);
    if (method !== 'GET') sent.push([name, fields.action].filter(Boolean).join(' '));
    // Looked up at each request, so a refusal that is added in the middle of a test works from
    // then on. The request has already been recorded in `sent` by then.
    const refusal = refusals[name];
    if (refusal) throw refusal;
    if (name === 'snapshot') return { chats: [], sites: [] };
    if (name === 'chats') {
      const chat = { ...fields, id: randomUUID(), messages: [] };
      chats.push(chat);
      return { ...chat, site_id: website.siteId, user_id: 'robin', created_at: now() };
    }
    if (name === 'messages') {
      const chat = chats.find(({ id }) => address.includes(id));
      if (method === 'POST') chat?.messages.push(fields);
      return method === 'POST' ? { id: fields.id } : { messages: chat?.messages };
    }
    // Posting the id of the setup that is already held doesn't replace it. A canceled setup
    // therefore stays canceled when someone starts it again by its id.
    if (method === 'POST' && name === 'setup' && setup?.id !== fields.operationId)
      setup = {
        id: fields.operationId,
        revision: 1,
        state: 'preparing',
        owned: true,
        chatId: null,
        target: fields.target,
      };
    // Each recorded assessment gets a new id and takes the place of the one before.
    if (name === 'record-assessment' && setup)
      setup.assessment = { ...fields.assessment, id: randomUUID() };
    // None of these changes raises the revision, so the tests can go on sending revision 1 after a
    // setup was attached or settled.
    if (fields.action === 'attach' && setup) setup.chatId = fields.chatId;
    if (fields.action === 'settle' && setup) setup.state = 'attention';
    if (fields.action === 'cancel' && setup) setup.state = 'canceled';
    if (fields.action === 'takeOver' && setup) setup = { ...setup, owned: true, elsewhere: false };
    // The website has the id that the caller asked about; `openRuntime` refuses an answer for
    // another one.
    if (name === 'context' || name === 'runtime')
      return {
        setup,
        website: { id: website.siteId, url: 'https://a.example' },
        waitingForResponses,
      };
    return { setup };
  }
  const person = signedIn(api).session;
  const shared = {
    deviceId: async () => deviceId,
    session: () => person,
    isAnswering: (_org: string, chatId: string) => live.has(chatId),
  };
  const folder = join(await mkdtemp(join(tmpdir(), 'setups-')), 'ai-processes');
  /** What the Local app was asked for. */
  const prepared: Parameters<NonNullable<LocalWordPress['provision']>>[] = [];
  // Lies beside the folder of the AI processes in the same temporary folder, so computers of
  // different tests don't share websites.
  const sites = join(dirname(folder), 'Local Sites');
  const othersCopy = join(sites, 'others');
  const localWordPress: LocalWordPress = {
    // The same three websites whatever is asked, all of them running. What tells them apart is
    // their id and what a test writes into their folders.
    discover: async () => ({
      provider: 'local',
      state: 'available',
      ready: false,
      candidates: ['own', 'others', 'plain'].map((id) => ({
        ...{ id, name: id, path: join(sites, id), url: `http://${id}.local/` },
        ...{ state: 'running', match: 'marker' },
      })),
      note: '',
    }),
    // Does nothing but keep the whole argument list and send the action back as `note`, by which a
    // test sees which step reached the Local app.
    async provision(...step) {
      prepared.push(step);
      const [{ action: note }] = step;
      const destination = { name: 'own', domain: 'own.local', path: join(sites, 'own') };
      return { provider: 'local', ready: false, state: 'created', note, destination };
    },
  };
  const processes = createAiProcesses({ ...shared, folder, hasFileModes: true });
  const setups = createWorkflowSetups({
    ...shared,
    appStart: async () => ({ id: randomUUID() }),
    processes,
    sources: {
      // The Git folder that is bound to the website is the one in the copy named `others`.
      status: async () => ({ bound: true, repository: 'a/b', path: preparedFolder(othersCopy) }),
    } as never,
    backups: { readers: [] } as never,
    localWordPress,
    localFolder: folder,
    // Only marks the conversation as answering. It stays so until the test ends the reply.
    async startRun(run) {
      runs.push(run);
      live.add(run.chatId);
    },
  });
  const ask = (asked: object) =>
    setups.handle({ ...website, selection, ...asked } as WorkflowSetupRequest);
  return {
    ...website,
    setups,
    chats,
    runs,
    live,
    sent,
    ask,
    prepared,
    sites,
    refuse(name: string, refusal: Error) {
      refusals[name] = refusal;
    },
    // Each call begins a new setup unless `more`, which is spread last, brings an `operationId` or
    // a `chatId` of its own.
    start: (target: Delivery, more: object = {}) =>
      ask({ action: 'start', operationId: randomUUID(), revision: 0, target, ...more }),
    /** A setup that the person has begun on another computer, in a conversation of its own. */
    async beginElsewhere(target: Delivery) {
      const [id, chatId] = [randomUUID(), randomUUID()];
      chats.push({ id: chatId, title: 'Connect staging', messages: [] });
      const begun = { id, chatId, revision: 3, state: 'preparing' } as const;
      // Put straight into the cloud's state, without a request, so `sent` doesn't show it. It
      // becomes this computer's own only through `takeOver`.
      setup = { ...begun, owned: false, elsewhere: true, target };
      return begun;
    },
    othersWork(answer: unknown) {
      waitingForResponses = answer;
    },
    /** The last reply ends as the app ends it. */
    async end() {
      const run = runs.at(-1);
      if (!run) throw new Error('Nothing runs.');
      // The reply has to be over before it is settled, as `isAnswering` reads the same set.
      live.delete(run.chatId);
      await setups.settle(person, run, 'complete');
    },
    /** The tool of a reply in this conversation. */
    tool(chatId: string) {
      const steps: string[] = [];
      const later: unknown[] = [];
      // What the tool calls back is kept in two lists. The closing of staging goes into `steps`
      // along with the states shown, so a test can tell whether it has happened yet. Activations
      // that are put off go into `later`.
      const group = setups.tools({
        ...website,
        api,
        chatId,
        deviceId,
        person,
        signal: new AbortController().signal,
        showStep: ({ state }) => steps.push(state),
        attachWebsite: async () => ({}) as never,
        permits: async () => false,
        closeStaging: async () => void steps.push('staging closed'),
        goOnOnceFree: async (activation) => void later.push(activation),
      });
      const call = (args: object) => group.call('trellane_workflow_setup', args);
      return { ...group, call, steps, later };
    },
  };
}
const now = () => new Date().toISOString();
/** What comes of it when nothing else changes for minutes. */
async function atLength<Answer>(work: () => Promise<Answer>): Promise<Answer> {
  // Only `setTimeout` and the date are replaced, so reading and writing files goes on in real
  // time.
  vi.useFakeTimers({ toFake: ['setTimeout', 'Date'] });
  try {
    let isOver = false;
    const answer = work().finally(() => {
      isOver = true;
    });
    // Moves the clock on by three seconds at a time until the work has settled, whether it
    // succeeded or failed. Waiting for the answer directly would hang, because the replaced timers
    // never fire by themselves.
    while (!isOver) await vi.advanceTimersByTimeAsync(3_000);
    return await answer;
  } finally {
    // Without this, later tests that wait on a real timer would hang.
    vi.useRealTimers();
  }
}
/**
 * A function, so that each use carries the current time as `observedAt`. It names no local
 * website, which one test below relies on.
 */
const readyAssessment = () => ({
  operation: 'record-assessment',
  revision: 1,
  previousAssessmentId: null,
  outcome: 'ready',
  criteria: [{ id: 'access', status: 'pass', observedAt: now(), observation: 'Fine.' }],
});

test('a setup that was canceled is not begun again by its id', async () => {
  const { ask, start, live } = await computer();
  const operationId = randomUUID();
  await start(direct, { operationId });
  // A setup can't be canceled while its reply runs, and nothing has ended the reply here.
  live.clear();
  await ask({ action: 'cancel', operationId, revision: 1 });
  const failure = await start(direct, { operationId }).catch((error) => error);
  // Whoever has a saved id begins another setup then.
  expect(failure).toBeInstanceOf(WorkflowSetupEnded);
  expect(failure.message).toContain('Make a new one');
});

test('a recommendation is asked for once, and its conversation goes on as the setup', async () => {
  const { ask, start, chats, runs, live, setups, orgId } = await computer();
  // Two requests at the same moment have to share one conversation and one run, and the third has
  // to get the same answer.
  const [first] = await Promise.all([ask({ action: 'recommend' }), ask({ action: 'recommend' })]);
  expect(await ask({ action: 'recommend' })).toEqual(first);
  const chatId = first.recommendation?.chatId ?? '';
  expect([chats.length, runs.length, first.recommendation?.running]).toEqual([1, 1, true]);
  expect(await setups.recommendationFor(orgId, chatId)).toBeDefined();
  // Taking over the conversation is refused while its reply still runs. Once that is over, a
  // conversation that has nothing to do with the recommendation is refused as well.
  await expect(start(direct, { chatId })).rejects.toThrow('Wait for the workflow recommendation');
  live.clear();
  await expect(start(direct, { chatId: randomUUID() })).rejects.toThrow('belongs to another setup');

  const view = await start(direct, { chatId });
  expect(view).toMatchObject({ running: true, setup: { chatId, state: 'preparing' } });
  // Both messages lie in the one conversation: first the recommendation's, then the setup's.
  expect(chats[0]?.messages.map(({ content }) => content)).toEqual([
    expect.stringMatching(/^I’ll look at how this website is hosted/),
    expect.stringContaining('the “Direct to production” workflow needs'),
  ]);
  expect((await setups.forChat(orgId, chatId))?.operationId).toBe(view.setup?.id);
});

test('a route over staging gets its own conversation, and goes on there in other words', async () => {
  const { ask, start, chats, end, sent } = await computer();
  const { recommendation } = await ask({ action: 'recommend' });
  const { setup } = await start(overStaging, { chatId: recommendation?.chatId });
  expect(setup?.chatId).not.toBe(recommendation?.chatId);
  await end();
  expect(sent.slice(-2)).toEqual(['setup attach', 'setup settle']);
  // The second conversation is the setup's own, the first being the recommendation's. Resuming
  // adds a message there that differs from the one it began with.
  await ask({ action: 'resume', operationId: setup?.id });
  expect(chats[1]).toMatchObject({
    title: 'Connect staging',
    messages: [
      { content: expect.stringMatching(/^I’ll check whether there’s a staging site/) },
      { content: expect.stringContaining('complete for the “Staging, then production” workflow') },
    ],
  });
});

test('a setup that was begun on another computer goes on here, in its conversation', async () => {
  const { ask, chats, beginElsewhere, setups, orgId } = await computer();
  const { id, chatId } = await beginElsewhere(overStaging);
  // The setup starts out with `owned: false`, so the `true` expected below shows that resuming has
  // taken it over. The one message is the resuming one, since the conversation was empty.
  const view = await ask({ action: 'resume', operationId: id });
  expect(view).toMatchObject({ running: true, setup: { id, chatId, owned: true } });
  expect(chats).toMatchObject([
    { messages: [{ content: expect.stringContaining('what’s already complete') }] },
  ]);
  expect((await setups.forChat(orgId, chatId))?.operationId).toBe(id);
});

test('a setup is canceled only while nobody answers in it', async () => {
  const { ask, start, end } = await computer();
  const { setup } = await start(direct);
  const cancel = { action: 'cancel', operationId: setup?.id, revision: 1 };
  await expect(ask(cancel)).rejects.toThrow('Stop the setup response');
  await end();
  expect((await ask(cancel)).setup?.state).toBe('canceled');
  // Canceling is final: the same id can't be resumed afterwards.
  const resume = { action: 'resume', operationId: setup?.id };
  await expect(ask(resume)).rejects.toThrow('Continue the pending setup from the account');
});

test('the agent of a local route prepares a website in Local, which may run until the right to it is gone', async () => {
  const { start, tool, prepared, othersWork, refuse } = await computer();
  const { setup } = await start({ ...direct, mode: 'local-production' });
  const { call } = tool(setup?.chatId ?? '');
  const step = (operation: string, more: object = {}) => call({ operation, revision: 1, ...more });
  expect(await step('local-create', { localCopy: 'new' })).toMatchObject({ note: 'create' });
  // Refused because the list of backup readers is empty. The call never reaches the Local app, as
  // the list of three steps further down shows.
  expect(await step('local-prepare-files')).toEqual({
    error: expect.stringContaining('needs a verified backup'),
  });
  // A finished website starts without a backup.
  expect(await step('local-start')).toMatchObject({ note: 'start-runtime' });
  // While others are at work, the status can still be read, but a start is held back. It waits for
  // minutes before it gives up, hence `atLength`.
  othersWork(true);
  expect(await step('local-status')).toMatchObject({ state: 'created' });
  expect(await atLength(() => step('local-start'))).toMatchObject({
    reason: expect.stringMatching(/^Let the other website responses finish/),
  });
  // The second `local-start` is missing here: it gave up without asking the Local app. Only
  // creating passes on `localCopy`.
  expect(prepared.map(([{ action, localCopy }]) => [action, localCopy])).toEqual([
    ['create', 'new'],
    ['start-runtime', undefined],
    ['status', undefined],
  ]);

  // The fourth argument of the first `provision` call, with which a running website asks whether
  // it may go on.
  const keepAlive = prepared[0]?.[3];
  await keepAlive?.();
  // A busy cloud passes its own error on, while a 404 becomes `LocalRuntimeAccessLost`. The two
  // have to stay distinct, because only the second says that the right is gone.
  refuse('runtime', new CloudRequestError('Busy.', 503));
  await expect(keepAlive?.()).rejects.toThrow('Busy.');
  refuse('runtime', new CloudRequestError('Gone.', 404));
  await expect(keepAlive?.()).rejects.toThrow(LocalRuntimeAccessLost);
});

test('the agent of a local route reads which copies in Local it can’t start, and can’t bind one', async () => {
  const { start, tool, sites } = await computer();
  for (const name of ['own', 'others'])
    await mkdir(preparedFolder(join(sites, name)), { recursive: true });
  // This file is the only difference on disk between `own` and `others`, whose folders both exist.
  // `plain` has no folder at all.
  await writeFile(join(preparedFolder(join(sites, 'others')), 'wp-load.php'), '');
  const { setup } = await start({ ...direct, mode: 'local-production' });
  const { call } = tool(setup?.chatId ?? '');
  const found = await call({ operation: 'local' });
  const marked = { preparedByOthers: true };
  expect(found).toMatchObject({
    candidates: [{ id: 'own' }, { id: 'others', ...marked }, { id: 'plain' }],
    note: expect.stringContaining('make a separate one with local-create'),
  });
  // `toMatchObject` ignores additional fields, so the count is what proves that the other two
  // candidates aren't marked.
  expect(JSON.stringify(found).match(/"preparedByOthers"/g)).toHaveLength(1);
  const local = { provider: 'local', siteId: 'others' };
  expect(await call({ ...readyAssessment(), local })).toEqual({
    error: expect.stringMatching(/^This copy in Local was prepared by another/),
  });
});

test('a local route is put into force only with a local website that was checked', async () => {
  const { start, tool, sent } = await computer();
  const { setup } = await start({ ...direct, mode: 'local-production' });
  const { call } = tool(setup?.chatId ?? '');
  await call(readyAssessment());
  expect(await call({ operation: 'verify', revision: 1 })).toEqual({
    error: expect.stringContaining('the saved assessment names none'),
  });
  // The refused `verify` has sent no change to the cloud after the assessment.
  expect(sent.at(-1)).toBe('record-assessment');
});

test('the agent of a setup reads what is wrong with its call', async () => {
  const { start, tool, orgId } = await computer();
  const { setup } = await start(direct);
  const { call, steps, definitions } = tool(setup?.chatId ?? '');
  // Each entry is a call and its error: a string has to match exactly, an expression only in part.
  // The setup is at revision 1, so 9 stands for an outdated one, and `orgId` serves as an id that
  // no assessment has.
  const answers = [
    [{ operation: 'documents', revision: 1, documents: [] }, /^Check the arguments.*: documents$/],
    [{ operation: 'publish' }, /: operation$/],
    [{ operation: 'staging-guide', provider: 'hetzner' }, /: provider$/],
    [
      { operation: 'staging-guide', provider: 'manual' },
      'This workflow setup does not use staging.',
    ],
    [{ operation: 'production-check', revision: 9 }, /^Setup changed.* preparing instructions/],
    [{ operation: 'verify', revision: 9 }, /^Setup changed.* continuing/],
    [
      { operation: 'activate-assessment', revision: 1, assessmentId: orgId },
      /current saved assess/,
    ],
    [{ operation: 'local-create', revision: 1 }, /does not require a local WordPress site/],
  ] as const;
  for (const [args, error] of answers)
    expect(await call(args)).toEqual({
      error: typeof error === 'string' ? error : expect.stringMatching(error),
    });
  // None of the refused calls may be shown as completed.
  expect(steps.filter((step) => step === 'complete')).toEqual([]);
  expect(await call({ operation: 'guide' })).toMatchObject({
    guide: expect.stringContaining('methods/direct-production/verify.md'),
  });
  const schema = JSON.stringify(definitions);
  expect(schema).toContain('adopt-source(revision, path, local?)');
  expect(schema).toContain('documents(revision, contextSignature?, documents)');
  // A conversation that no setup is attached to can't even read the guide.
  expect(await tool(randomUUID()).call({ operation: 'guide' })).toEqual({
    error: 'This conversation does not own a workflow setup.',
  });
});

test('a route waits for others at work, and is activated without an AI where they need longer', async () => {
  const { start, tool, othersWork, setups, orgId, siteId } = await computer();
  const { setup } = await start(direct);
  const { call, steps, later } = tool(setup?.chatId ?? '');
  await call(readyAssessment());
  const status = await setups.handle({ action: 'status', orgId, siteId });
  const activation = { revision: 1, assessmentId: status.setup?.assessment?.id ?? '' };
  const activate = () => call({ operation: 'activate-assessment', ...activation });
  othersWork(true);
  // Not awaited, so that the test can look on while the call is waiting. After a real tenth of a
  // second staging must still be open, and once the others finish the same call goes through.
  const activated = activate();
  await new Promise((resolve) => setTimeout(resolve, 100));
  expect(steps).not.toContain('staging closed');
  othersWork(false);
  expect(await activated).toHaveProperty('setup');

  othersWork(true);
  // When the others need longer than the call waits, the agent gets a next step instead of an
  // error, and the activation is handed over for later.
  expect(await atLength(activate)).toMatchObject({ next: expect.stringContaining('by itself') });
  expect(later).toEqual([activation]);
  const held = { orgId, siteId, operationId: setup?.id ?? '', selection, activation };
  // Nothing comes back while the others still work. Once they are done the activation is carried
  // out, and `chatId: null` shows that no conversation was needed for it.
  expect(await setups.goOnHeldUp(held)).toBeUndefined();
  othersWork(false);
  expect(await setups.goOnHeldUp(held)).toEqual({ chatId: null });
});

test('a service that can’t tell who else is at work changes no staging', async () => {
  const { start, tool, othersWork } = await computer();
  const { setup } = await start(direct);
  // Undefined isn't the same as `false`: without a clear answer the call fails, and the steps show
  // that staging wasn't closed.
  othersWork(undefined);
  const { call, steps } = tool(setup?.chatId ?? '');
  expect(await call({ operation: 'verify', revision: 1 })).toEqual({
    error: expect.stringContaining('could not confirm'),
  });
  expect(steps).toEqual(['running', 'failed']);
});

test('a missing repository is a next step for the agent, and no failure', async () => {
  const code = 'website_repository_required';
  const { start, tool } = await computer({
    preflight: new CloudRequestError('Choose one.', 409, undefined, undefined, code),
  });
  const { setup } = await start(direct);
  const { call, steps } = tool(setup?.chatId ?? '');
  expect(await call({ operation: 'production-check', revision: 1 })).toMatchObject({
    ready: false,
    prerequisite: code,
  });
  expect(steps).toEqual(['running', 'complete']);
});
