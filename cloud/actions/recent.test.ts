import { sql } from 'kysely';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { type ActionStatus, actionRequests, workspaceRequests } from '../../shared/cloud/index.ts';
import { type Person, startTestCloud, type TestCloud } from '../test-cloud.ts';
import { setAsideAfterRestore } from './decisions/after-restore.ts';

// Services are started in them, which takes a busy machine its time.
vi.setConfig({ testTimeout: 180_000 });

let cloud: TestCloud;
let owner: Person;
let org: string;
let sites: string[];

beforeAll(async () => {
  cloud = await startTestCloud();
  owner = await cloud.person('owner@example.com');
  org = (await owner.ask(workspaceRequests.create, { body: { name: 'Studio' } })).id;
  const hosting = await cloud.database
    .insertInto('hostings')
    .values({ workspace_id: org, name: 'Server', provider: 'manual' })
    .returning('id')
    .executeTakeFirstOrThrow();
  const made = await cloud.database
    .insertInto('websites')
    .values(
      ['a', 'b'].map((name) => ({
        workspace_id: org,
        hosting_id: hosting.id,
        name,
        url: `https://${name}.example`,
      })),
    )
    .returning('id')
    .execute();
  sites = made.map(({ id }) => id);
  // Made in one moment, as by a skill that has found much.
  await cloud.database
    .insertInto('tasks')
    .values(
      Array.from({ length: 450 }, (_, number) => ({
        workspace_id: org,
        site_id: sites[number % 2] ?? '',
        title: `Action ${number}`,
        status: (['needs_approval', 'declined'][number % 50] ?? 'complete') as ActionStatus,
        origin: 'human',
        source: JSON.stringify({ kind: 'conversation' }),
        created_at: new Date(Date.UTC(2026, 0, 1) + Math.floor(number / 30)),
        changed_at: new Date(Date.UTC(2026, 0, 1)),
      })),
    )
    .execute();
});
afterAll(() => cloud.close());

const list = (since?: string) =>
  owner.ask(actionRequests.list, { org, query: { only: 'recent', ...(since && { since }) } });

test('page by page a person comes to every closed Action once', async () => {
  const { tasks: all } = await owner.ask(actionRequests.list, { org, query: {} });
  const { tasks, recent } = await list();
  expect(recent?.counts).toEqual({ needs_approval: 9, declined: 9, complete: 432 });
  const read = async (before = recent?.earlier?.id, status?: 'declined') => {
    const ids: string[] = [];
    while (before) {
      const page = await owner.ask(actionRequests.closed, { org, query: { before, status } });
      ids.push(...page.tasks.map(({ id }) => id));
      before = page.earlier?.id;
    }
    return ids;
  };
  const seen = [...tasks.map(({ id }) => id), ...(await read())];
  expect(seen).toHaveLength(450);
  expect(new Set(seen)).toEqual(new Set(all.map(({ id }) => id)));
  const declined = tasks.filter(({ status }) => status === 'declined').length;
  expect((await read(undefined, 'declined')).length + declined).toBe(9);
});

test('whoever knows the list is told what has changed, and all of it when something is gone', async () => {
  const { tasks, recent } = await list();
  const since = recent?.until;
  expect(await list(since)).toMatchObject({ tasks: [], recent: { isWhole: false } });
  const [{ id, revision } = { id: '', revision: 0 }] = tasks;
  const body = { action: 'decline' as const, revision };
  await owner.ask(actionRequests.decide, { org, task: id, body });
  expect(await list(since)).toMatchObject({
    tasks: [{ id, status: 'declined' }],
    recent: { counts: { needs_approval: 8, declined: 10 } },
  });

  await setAsideAfterRestore(cloud.database);
  const restored = await list(since);
  expect(restored.recent?.isWhole).toBe(true);
  await cloud.database
    .deleteFrom('websites')
    .where('id', '=', sites[0] ?? '')
    .execute();
  const rest = await list(restored.recent?.until);
  expect(rest.recent).toMatchObject({ isWhole: true });
  expect(new Set(rest.tasks.map(({ site_id }) => site_id))).toEqual(new Set([sites[1]]));
  for (const since of ['', 'yesterday', '2999-01-01T00:00:00.000Z x'])
    expect((await list(since)).recent?.isWhole).toBe(true);
});

test('a change is noted whoever makes it', async () => {
  const { recent } = await list();
  await sql`update tasks set title = 'Renamed' where id = (select id from tasks where status = 'complete' order by id limit 1)`.execute(
    cloud.database,
  );
  expect((await list(recent?.until)).tasks.map(({ title }) => title)).toContain('Renamed');
});
