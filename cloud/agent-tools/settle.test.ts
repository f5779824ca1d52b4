import { randomUUID } from 'node:crypto';
import { afterAll, beforeAll, expect, test } from 'vitest';
import {
  actionRequests,
  chatRequests,
  type NewMessage,
  replyRequests,
  websiteAccessRequests,
} from '../../shared/cloud/index.ts';
import { BACKGROUND_WORK_ENDED } from '../../shared/runs/index.ts';
import { EXAMPLE_ACCOUNT, seedExample } from '../seed/index.ts';
import {
  type Caller,
  PASSWORD,
  say,
  signInCookie,
  startTestCloud,
  type TestCloud,
} from '../test-cloud.ts';

let cloud: TestCloud;
let robin: Caller;
let june: Caller;
let org: string;
let site: string;

beforeAll(async () => {
  cloud = await startTestCloud();
  await seedExample(cloud.database, cloud.signIn, PASSWORD);
  robin = cloud.caller(await signInCookie(cloud.origin, EXAMPLE_ACCOUNT));
  ({ id: site, workspace_id: org } = await cloud.database
    .selectFrom('websites')
    .select(['id', 'workspace_id'])
    .where('name', '=', 'Harbor Bakery')
    .executeTakeFirstOrThrow());
  const person = await cloud.person('june@example.com');
  june = person;
  await cloud.database
    .insertInto('members')
    .values({ workspace_id: org, user_id: person.user.id, role: 'admin' })
    .execute();
});
afterAll(() => cloud.close());

/** Robin's agent carries an Action out in its discussion, in which June has asked something, too. */
async function together() {
  const { id: task } = await cloud.database
    .insertInto('tasks')
    .values({
      workspace_id: org,
      site_id: site,
      title: 'Soup',
      details: '',
      acceptance: '',
      risks: '',
      priority: 'low',
      status: 'backlog',
      origin: 'human',
      source: JSON.stringify({ kind: 'conversation' }),
    })
    .returning('id')
    .executeTakeFirstOrThrow();
  const { id: chat } = await robin.ask(actionRequests.openChat, { org, task });
  const place = { org, chat };
  const ask = (person: Caller) => say(person, place);
  const [asked, askedByJune] = [await ask(robin), await ask(june)];
  const progress = (person: Caller, incidentId: string, revision = 1) =>
    person.ask(actionRequests.useTool, {
      ...place,
      body: { incidentId, operation: 'progress', id: task, revision, status: 'in_progress' },
    }) as Promise<{ error?: string }>;
  expect((await progress(robin, asked)).error).toBeUndefined();
  const { id: run } = await robin.ask(websiteAccessRequests.open, {
    ...place,
    body: { incidentId: asked, startId: randomUUID() },
  });
  const standing = async () => (await robin.ask(actionRequests.read, { org, task })).task.status;
  return { place, asked, askedByJune, ask, progress, run, standing };
}

type Together = Awaited<ReturnType<typeof together>>;
const canceled = { body: { canceled: true } };
const saved = (answers?: string, toolActivity: object[] = []) =>
  ({
    id: randomUUID(),
    role: 'assistant',
    content: 'Soup.',
    provider: 'codex',
    status: 'complete',
    toolActivity,
    ...(answers && { answers }),
  }) as NewMessage;
const save = (person: Caller, { place }: Together, body: NewMessage) =>
  person.ask(chatRequests.saveMessage, { ...place, body });

test.each<{ end: string; happens: (now: Together) => Promise<unknown> }>([
  {
    end: 'a colleague’s reply',
    happens: (now) => save(june, now, saved(now.askedByJune)),
  },
  {
    end: 'a colleague’s stopped reply',
    happens: ({ place, askedByJune: message }) =>
      june.ask(replyRequests.settleReply, { ...place, message, ...canceled }),
  },
  {
    end: 'this reply, as a colleague tells it',
    happens: ({ place, asked: message }) =>
      june.ask(replyRequests.settleReply, { ...place, message, ...canceled }),
  },
  {
    end: 'a reply on the person’s other computer',
    happens: async ({ place, ask }) =>
      robin.ask(replyRequests.settleReply, { ...place, message: await ask(robin), ...canceled }),
  },
  {
    end: 'work in the background of an earlier reply',
    happens: (now) => {
      const step = { id: randomUUID(), name: BACKGROUND_WORK_ENDED, state: 'complete' };
      return save(robin, now, saved(undefined, [step]));
    },
  },
])('the end of $end leaves an Action to the reply that carries it out', async ({ happens }) => {
  const now = await together();
  await happens(now);
  expect(await now.standing()).toBe('in_progress');
});

test.each<{ end: string; happens: (now: Together) => Promise<unknown> }>([
  { end: 'is saved', happens: (now) => save(robin, now, saved(now.asked)) },
  {
    end: 'is stopped',
    happens: ({ place, asked: message }) =>
      robin.ask(replyRequests.settleReply, { ...place, message, ...canceled }),
  },
])(
  'an Action waits for the person once the reply $end that carried it out',
  async ({ happens }) => {
    const now = await together();
    await happens(now);
    expect(await now.standing()).toBe('waiting_for_user');
  },
);

test('an Action of a computer that never comes back waits for people, though a colleague goes on talking there', async () => {
  const { place, run, standing, askedByJune } = await together();
  const body = { incidentId: askedByJune, startId: randomUUID() };
  await june.ask(websiteAccessRequests.open, { ...place, body });
  await june.ask(replyRequests.report, {
    ...place,
    message: askedByJune,
    body: { replyId: randomUUID(), state: 'running' },
  });
  expect(await standing()).toBe('in_progress');
  await cloud.database
    .updateTable('project_runs')
    .set({ renewed_at: new Date(Date.now() - 16 * 60_000) })
    .where('id', '=', run)
    .execute();
  expect(await standing()).toBe('waiting_for_user');
});

test.each<{
  whose: string;
  other: (now: Together) => [Caller, string] | Promise<[Caller, string]>;
}>([
  { whose: 'a colleague’s agent', other: ({ askedByJune }) => [june, askedByJune] },
  {
    whose: 'the agent on the person’s other computer',
    other: async ({ ask }) => [robin, await ask(robin)],
  },
])('$whose takes no Action from the reply that carries it out', async ({ other }) => {
  const now = await together();
  const { asked, progress, run } = now;
  const [person, message] = await other(now);
  expect((await progress(person, message, 2)).error).toContain('Another reply');
  expect((await progress(robin, asked, 2)).error).toBeUndefined();
  // Nothing was heard of that reply for minutes.
  await cloud.database
    .updateTable('project_runs')
    .set({ renewed_at: new Date(Date.now() - 3 * 60_000) })
    .where('id', '=', run)
    .execute();
  expect((await progress(person, message, 3)).error).toBeUndefined();
});

test('a colleague’s agent opens another website from there, for its own reply', async () => {
  const { place, asked, askedByJune } = await together();
  const { id: other } = await cloud.database
    .selectFrom('websites')
    .select('id')
    .where('name', '=', 'North Trail Outfitters')
    .executeTakeFirstOrThrow();
  const opened = (incidentId: string) =>
    june.send(websiteAccessRequests.generalAccess, {
      org,
      site: other,
      body: { sourceChatId: place.chat, incidentId, requestId: randomUUID() },
    });
  expect(await opened(askedByJune)).toMatchObject({ status: 200 });
  expect(await opened(asked)).toMatchObject({ status: 404 });
});
