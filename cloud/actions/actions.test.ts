import { randomUUID } from 'node:crypto';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { actionRequests, attemptRequests, workspaceRequests } from '../../shared/cloud/index.ts';
import { filesAt, headOf } from '../github/index.ts';
import { EXAMPLE_ACCOUNT, placeExampleRepositories, seedExample } from '../seed/index.ts';
import {
  PASSWORD,
  type Person,
  signInCookie,
  startTestCloud,
  type TestCloud,
} from '../test-cloud.ts';

let cloud: TestCloud;
let owner: ReturnType<TestCloud['caller']>;
let viewer: Person;
let org: string;
let site: string;
let task: string;
const gitHubFolder = mkdtempSync(join(tmpdir(), 'github-'));
const [laptop, desk] = [randomUUID(), randomUUID()];

beforeAll(async () => {
  cloud = await startTestCloud({ gitHubFolder });
  await seedExample(cloud.database, cloud.signIn, PASSWORD);
  await placeExampleRepositories({ database: cloud.database, gitHubFolder });
  owner = cloud.caller(await signInCookie(cloud.origin, EXAMPLE_ACCOUNT));
  viewer = await cloud.person('viewer@example.com');
  const bakery = await cloud.database
    .selectFrom('websites')
    .select(['id', 'workspace_id'])
    .where('name', '=', 'Harbor Bakery')
    .executeTakeFirstOrThrow();
  [org, site] = [bakery.workspace_id, bakery.id];
  await cloud.database
    .insertInto('resource_grants')
    .values({
      workspace_id: org,
      user_id: viewer.user.id,
      site_id: site,
      hosting_id: null,
      access: 'view',
    })
    .execute();
}, 60_000);
afterAll(() => cloud.close());

/** Each test has an Action of its own, and nothing else waits. */
beforeEach(async () => {
  await cloud.database.deleteFrom('tasks').execute();
  const { id } = await cloud.database
    .insertInto('tasks')
    .values({
      workspace_id: org,
      site_id: site,
      title: 'Update a plugin',
      details: 'Simple Forms',
      status: 'needs_approval',
      origin: 'human',
      source: JSON.stringify({ kind: 'conversation' }),
      selection: JSON.stringify({ provider: 'codex', model: 'm' }),
    })
    .returning('id')
    .executeTakeFirstOrThrow();
  task = id;
});

const read = async () => (await owner.ask(actionRequests.read, { org, task })).task;
const decide = (action: 'approve' | 'retry' | 'update' | 'complete' | 'backlog', fields = {}) =>
  read().then(({ revision }) =>
    owner.send(actionRequests.decide, { org, task, body: { action, revision, ...fields } }),
  );
const claim = async (deviceId = laptop) =>
  (
    await owner.ask(attemptRequests.claim, {
      org,
      body: { deviceId, deviceName: 'Laptop', capabilities: ['agent-source'] },
    })
  ).task;
async function claimed() {
  const found = await claim();
  if (!found) throw new Error('Nothing waits.');
  return found.attempt;
}
const report = (attempt: string, content: object) =>
  owner.send(attemptRequests.report, { org, task, body: { attempt, report: content } });

test('an approved Action is carried out, verified by a second run, and completed by a person', async () => {
  expect(await claim()).toBeNull();
  await decide('approve');
  const both = await Promise.all([claim(laptop), claim(desk)]);
  const [won] = both.filter((found) => found !== null);
  expect(both.filter(Boolean)).toHaveLength(1);
  expect(won).toMatchObject({ id: task, phase: 'execute', status: 'in_progress' });
  await report(won?.attempt ?? '', { summary: 'Updated' });
  // Only the computer that began goes on.
  const other = both[0] ? desk : laptop;
  expect(await claim(other)).toBeNull();
  const second = await claim(both[0] ? laptop : desk);
  expect(second).toMatchObject({ phase: 'qa' });
  const checks = [{ name: 'Version', passed: true, evidence: '2.4.1' }];
  await report(second?.attempt ?? '', { summary: 'It is', checks });
  expect(await read()).toMatchObject({ status: 'ready_for_review', outcome: { checks } });
  await decide('complete');
  expect(await read()).toMatchObject({ status: 'complete' });
  expect(await claim()).toBeNull();
});

test('finished work counts, whatever else its agent has filled in', async () => {
  const unused = { findings: [{ title: '' }], checks: null, disposition: '', question: null };
  await decide('approve');
  expect(await report(await claimed(), { summary: 'Updated', ...unused })).toMatchObject({
    status: 200,
  });
  const checks = [
    { name: 'Version', passed: true },
    { name: 'Form', passed: true, evidence: null },
  ];
  const last = { summary: 'It is', ...unused, checks, disposition: 'complete' };
  await report(await claimed(), last);
  expect(await read()).toMatchObject({ status: 'ready_for_review' });
});

test('what was not verified stops the Action, and a retry goes on there', async () => {
  await decide('approve');
  await report(await claimed(), { summary: 'Updated' });
  await report(await claimed(), { summary: 'Seems fine', checks: [] });
  expect(await read()).toMatchObject({
    status: 'in_progress',
    error: 'Verification did not pass: nothing was checked.',
  });
  await decide('retry');
  expect(await read()).toMatchObject({ status: 'queued', phase: 'qa' });
  expect((await read()).error).toBeUndefined();
});

test('a retry works on what its verification found wrong', async () => {
  await decide('approve');
  await report(await claimed(), { summary: 'Updated' });
  const checks = [{ name: 'Form', passed: false, evidence: 'It sends nothing.' }];
  await report(await claimed(), { summary: 'Broken', checks });
  expect(await read()).toMatchObject({ error: 'Verification did not pass: Form.' });
  await decide('retry');
  expect(await claim()).toMatchObject({ phase: 'execute', outcome: { checks } });
});

test('a stopped Action with a new order is carried out anew, not only verified', async () => {
  await decide('approve');
  await report(await claimed(), { summary: 'Updated' });
  await report(await claimed(), { summary: 'Seems fine', checks: [] });
  await decide('update', { details: 'Simple Forms and Gallery' });
  expect(await read()).toMatchObject({ status: 'needs_approval' });
  await decide('retry');
  expect(await claim()).toMatchObject({ phase: 'execute' });
});

test('an attempt whose computer went away ends, and nothing of it counts any more', async () => {
  await decide('approve');
  const attempt = await claimed();
  await cloud.database
    .updateTable('task_attempts')
    .set({ seen_at: new Date(Date.now() - 16 * 60_000) })
    .execute();
  expect((await read()).error).toContain('connection to the task worker was interrupted');
  expect(await report(attempt, { summary: 'Late' })).toMatchObject({ status: 403 });
  const beat = { org, task, body: { attempt } };
  expect(await owner.send(attemptRequests.heartbeat, beat)).toMatchObject({ status: 403 });
});

test('a computer that asks for work has lost what it worked on before', async () => {
  await decide('approve');
  const attempt = await claimed();
  expect(await claim(desk)).toBeNull();
  expect((await read()).error).toBeUndefined();
  expect(await claim()).toBeNull();
  expect((await read()).error).toContain('connection to the task worker was interrupted');
  expect(await report(attempt, { summary: 'Late' })).toMatchObject({ status: 403 });
  await decide('retry');
  expect(await claim()).toMatchObject({ id: task });
});

test('whoever only looks at the website may do so for as long as it takes', async () => {
  await decide('approve');
  await report(await claimed(), { summary: 'Done' });
  const body = { attempt: await claimed() };
  const run = await owner.ask(attemptRequests.openSession, { org, task, body });
  expect(run.context).toMatchObject({
    website: { delivery: { workflow: 'Direct to production' } },
  });
  await cloud.database
    .updateTable('project_runs')
    .set({ renewed_at: new Date(Date.now() - 14 * 60_000) })
    .execute();
  await owner.ask(attemptRequests.heartbeat, { org, task, body });
  const runs = cloud.database.selectFrom('project_runs').select(['id', 'renewed_at']);
  const [kept] = await runs.execute();
  expect(kept?.id).toBe(run.id);
  expect(Date.now() - Number(kept?.renewed_at)).toBeLessThan(60_000);
});

test('another order needs a fresh approval, another priority does not', async () => {
  await decide('approve');
  const { title, details, acceptance, risks } = await read();
  await decide('update', { title, details, acceptance, risks, priority: 'urgent' });
  expect(await read()).toMatchObject({ status: 'queued', revision: 2, priority: 'urgent' });
  await decide('update', { details: 'All plugins' });
  expect(await read()).toMatchObject({ status: 'needs_approval', revision: 3 });
  expect(await claim()).toBeNull();
  const stale = { action: 'approve', revision: 2 } as const;
  expect(await owner.send(actionRequests.decide, { org, task, body: stale })).toMatchObject({
    status: 409,
    code: 'revision_conflict',
  });
});

test('people’s words reach the worker once, until it takes no more', async () => {
  await decide('approve');
  const attempt = await claimed();
  const tell = (sequence: number, text: string) =>
    owner.ask(attemptRequests.tell, {
      org,
      task,
      body: { attempt, id: turn, sequence, text, state: 'running', tools: [] },
    });
  const turn = randomUUID();
  await tell(1, 'Looking at the plugin');
  await tell(0, 'Starting');
  const words = { id: randomUUID(), text: 'Mind the form', attempt, revision: 1 };
  const write = () => owner.send(actionRequests.write, { org, task, body: words });
  expect([(await write()).status, (await write()).status]).toEqual([200, 200]);
  const feed = await viewer.ask(actionRequests.activity, { org, task });
  expect(feed).toMatchObject({ running: true, accepting: true, canSend: false });
  expect(feed.messages.map(({ content, isOwn }) => [content, isOwn])).toEqual([
    ['Looking at the plugin', true],
    ['Mind the form', false],
  ]);

  const inputs = async (seal: boolean, received: string[] = []) =>
    (
      await owner.ask(attemptRequests.readInputs, { org, task, body: { attempt, seal, received } })
    ).inputs.map(({ id }) => id);
  expect(await inputs(true)).toEqual([words.id]);
  expect(await inputs(false, [words.id])).toEqual([]);
  expect(await inputs(true)).toEqual([]);
  words.id = randomUUID();
  expect(await write()).toMatchObject({ status: 409 });
});

test('a prepared change becomes one commit of the website’s repository, on what was reviewed', async () => {
  await cloud.database.updateTable('tasks').set({ target: 'style.css' }).execute();
  const folder = join(gitHubFolder, 'robin-vale/harbor-bakery.git');
  const prepare = async () => {
    const attempt = await claimed();
    const source = await owner.ask(attemptRequests.readSource, { org, task, body: { attempt } });
    return { attempt, source };
  };
  const deliver = (attempt: string, path: string) =>
    owner.send(attemptRequests.deliverPrepared, {
      org,
      task,
      body: { attempt, files: [{ path, content: `/* ${attempt} */\n` }] },
    });

  await decide('approve');
  const first = await prepare();
  expect(first.source.files.map(({ path }) => path)).toContain('templates/index.html');
  expect(await deliver(first.attempt, '../escape')).toMatchObject({ status: 400 });
  expect(await deliver(first.attempt, 'style.css')).toMatchObject({ status: 200 });
  const head = await headOf(folder, 'main');
  const work = await claim();
  expect(work).toMatchObject({ phase: 'execute', delivery: { artifact: { revision: head } } });
  expect(await filesAt(folder, head ?? '')).toHaveLength(first.source.files.length);

  await cloud.database.updateTable('task_attempts').set({ ended_at: new Date() }).execute();
  await cloud.database
    .updateTable('tasks')
    .set({ phase: 'prepare', waiting: true, status: 'queued' })
    .execute();
  const late = await prepare();
  await cloud.database
    .updateTable('task_attempts')
    .set({ source: JSON.stringify({ ...late.source, revision: first.source.revision }) })
    .where('id', '=', late.attempt)
    .execute();
  expect(await deliver(late.attempt, 'style.css')).toMatchObject({ status: 409 });
});

test('whoever only sees the website decides nothing, and reads the Action', async () => {
  const body = { action: 'approve', revision: 1 } as const;
  expect(await viewer.send(actionRequests.decide, { org, task, body })).toMatchObject({
    status: 403,
  });
  expect(await viewer.ask(actionRequests.read, { org, task })).toMatchObject({
    task: { id: task },
  });
  // The conversation is nobody's own: it is listed for those who wrote in it.
  await owner.ask(actionRequests.openChat, { org, task });
  const listed = async () =>
    (await owner.ask(workspaceRequests.snapshot, { org })).chats.map(({ title }) => title);
  expect(await listed()).not.toContain('Update a plugin');
});
