import { randomUUID } from 'node:crypto';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { actionRequests, attemptRequests, workspaceRequests } from '../../../shared/cloud/index.ts';
import type { Database } from '../../database/index.ts';
import { desktop, type Person, startTestCloud, type TestCloud } from '../../test-cloud.ts';
import { taskOf } from '../task/tasks.ts';
import { waitsFor } from './waits.ts';

let cloud: TestCloud;
let robin: Person;
beforeAll(async () => {
  cloud = await startTestCloud();
  robin = await cloud.person('robin@example.com');
});
afterAll(() => cloud.close());

/** A workspace of Robin's with one website, and how Actions are approved there. */
async function workspace(name: string) {
  const { id: org } = await robin.ask(workspaceRequests.create, { body: { name } });
  const { id: hosting_id } = await cloud.database
    .insertInto('hostings')
    .values({ workspace_id: org, name, provider: 'manual' })
    .returning('id')
    .executeTakeFirstOrThrow();
  const { id: site } = await cloud.database
    .insertInto('websites')
    .values({ workspace_id: org, hosting_id, name, url: `https://${name}.example` })
    .returning('id')
    .executeTakeFirstOrThrow();
  const approve = async (title: string) => {
    const { id: task } = await cloud.database
      .insertInto('tasks')
      .values({
        workspace_id: org,
        site_id: site,
        title,
        status: 'needs_approval',
        origin: 'human',
        source: JSON.stringify({ kind: 'conversation' }),
        selection: JSON.stringify({ provider: 'codex', model: 'm' }),
      })
      .returning('id')
      .executeTakeFirstOrThrow();
    const body = { action: 'approve', revision: 1 } as const;
    await robin.ask(actionRequests.decide, { org, task, body });
    return { org, task, title };
  };
  return { org, site, approve };
}

test('an Action waits for what its computer does before it in all workspaces, and tells nobody of those that they don’t see', async () => {
  const [studio, bakery] = [await workspace('studio'), await workspace('bakery')];
  const device = desktop();
  const claim = async ({ org }: { org: string }) =>
    (await robin.ask(attemptRequests.claim, { org, body: device })).task;
  for (const place of [studio, bakery]) expect(await claim(place)).toBeNull();

  const approved = [
    await bakery.approve('Bakery 1'),
    await bakery.approve('Bakery 2'),
    await studio.approve('Studio 1'),
    await studio.approve('Studio 2'),
    await studio.approve('Studio 3'),
  ];
  const waits = async (person: Pick<Person, 'ask'>, { org, task }: { org: string; task: string }) =>
    (await person.ask(actionRequests.read, { org, task })).waitsFor;
  const ahead = new Map<string, number>();
  for (const one of approved) {
    const { reason, action, count } = (await waits(robin, one)) ?? {};
    ahead.set(one.title, reason === 'moment' ? 0 : (count ?? 1));
    expect(action).toBe(reason === 'moment' ? undefined : 'Studio 1');
  }

  const guest = await cloud.person('guest@example.com');
  await cloud.database
    .insertInto('resource_grants')
    .values({
      workspace_id: bakery.org,
      user_id: guest.user.id,
      site_id: bakery.site,
      hosting_id: null,
      access: 'view',
    })
    .execute();
  const [first, second] = approved as [(typeof approved)[0], (typeof approved)[0]];
  for (const one of [first, second]) {
    const seen = await waits(guest, one);
    expect(seen).toMatchObject({ reason: 'action' });
    expect(seen).not.toHaveProperty('action');
    expect(seen).not.toHaveProperty('count');
  }

  // The app asks for one Action of each workspace in turn.
  const order: string[] = [];
  while (order.length < approved.length)
    for (const place of [studio, bakery]) {
      const task = await claim(place);
      if (!task) continue;
      order.push(task.title);
      const body = { attempt: task.attempt, error: 'Stopped.', canceled: true };
      await robin.ask(attemptRequests.fail, { org: place.org, task: task.id, body });
    }
  expect(order.map((title) => ahead.get(title))).toEqual([0, 1, 2, 3, 4]);
});

interface Place {
  database: Database;
  org: string;
  site: string;
  person: string;
  laptop: string;
}

/** What keeps the computer that is on from an Action, and what its page says then. */
const KEPT_FROM: Record<string, [bring: (place: Place) => Promise<unknown>, reason: object]> = {
  'a local copy that another computer has': [
    async ({ database, site, person, laptop }) => {
      const target = JSON.stringify({ mode: 'local-production', stagingSiteId: null });
      const setup = { id: randomUUID(), site_id: site, user_id: person, device_id: laptop };
      await database
        .insertInto('workflow_setups')
        .values({ ...setup, state: 'active', target })
        .execute();
      await database.updateTable('tasks').set({ phase: 'prepare' }).execute();
    },
    { computer: 'Laptop', reason: 'only-there' },
  ],
  'an AI that another computer has': [
    ({ database }) =>
      database
        .updateTable('tasks')
        .set({ selection: JSON.stringify({ provider: 'codex', model: 'other' }) })
        .execute(),
    { computer: 'Laptop', reason: 'only-there' },
  ],
  'a repository that its person does not reach any more': [
    async ({ database, org, site }) => {
      const repository = { site_id: site, owner: 'bakery', name: 'website', branch: 'main' };
      await database.insertInto('website_repositories').values(repository).execute();
      const prepared = {
        workspace_id: org,
        operation_id: randomUUID(),
        owner_email: 'june@example.com',
      };
      await database
        .insertInto('prepared_workspaces')
        .values({ ...prepared, claimed_at: new Date() })
        .execute();
    },
    { reason: 'repository' },
  ],
};

test.each(Object.keys(KEPT_FROM))('an Action’s page names %s', async (name) => {
  const [bring, reason] = KEPT_FROM[name] ?? [];
  const { database } = cloud;
  await database.deleteFrom('tasks').execute();
  await database.deleteFrom('runner_devices').execute();
  const place = await workspace(name);
  const laptop = randomUUID();
  const claim = async (deviceId: string, deviceName: string, models: string[]) => {
    const told = desktop({ deviceId, deviceName, models: { codex: models } });
    return (await robin.ask(attemptRequests.claim, { org: place.org, body: told })).task;
  };
  await claim(laptop, 'Laptop', ['m', 'other']);
  const { task } = await place.approve(name);
  await database
    .updateTable('runner_devices')
    .set({ seen_at: new Date(Date.now() - 10 * 60_000) })
    .execute();
  await bring?.({ database, ...place, person: robin.user.id, laptop });
  expect(await claim(randomUUID(), 'Desk', ['m'])).toBeNull();
  const { waitsFor } = await robin.ask(actionRequests.read, { org: place.org, task });
  expect(waitsFor).toMatchObject(reason ?? {});
});

test('what an app can’t read holds up nothing else, and waits for a newer one only where none is there', async () => {
  await cloud.database.deleteFrom('runner_devices').execute();
  const { org, approve } = await workspace('versions');
  const computer = (deviceName: string, appVersion: string) => {
    const device = desktop({ deviceName, appVersion });
    return {
      claim: async () => (await robin.ask(attemptRequests.claim, { org, body: device })).task,
      /** Takes up the Action that is expected, and ends it with an error or unread. */
      async gives({ task, title }: { task: string; title: string }, how: { unreadBy?: string }) {
        const taken = await this.claim();
        expect(taken?.title).toBe(title);
        const body = { attempt: taken?.attempt ?? '', error: 'Ended.', canceled: false, ...how };
        await robin.ask(attemptRequests.fail, { org, task, body });
      },
    };
  };
  const [strange, usual] = [await approve('Of a new kind'), await approve('As ever')];
  const read = () => robin.ask(actionRequests.read, strange);

  const [old, twin] = [computer('Old', '1'), computer('Twin', '1')];
  await old.gives(strange, { unreadBy: '1' });
  await old.gives(usual, {});
  expect([await old.claim(), await twin.claim()]).toEqual([null, null]);
  expect((await read()).waitsFor).toMatchObject({ isOwn: true, reason: 'newer-app' });

  const updated = computer('New', '2');
  await updated.gives(strange, {});
  // What is ordered anew may be another thing by now.
  const retry = { action: 'retry', revision: (await read()).task.revision } as const;
  await robin.ask(actionRequests.decide, { ...strange, body: retry });
  await old.gives(strange, { unreadBy: '1' });
  expect((await read()).waitsFor).toMatchObject({ computer: 'New', reason: 'moment' });
});

test('an Action that is taken up while its page is read does not wait for itself', async () => {
  await cloud.database.deleteFrom('runner_devices').execute();
  const { org, approve } = await workspace('itself');
  const device = desktop();
  const claim = () => robin.ask(attemptRequests.claim, { org, body: device });
  await claim();
  const { task: id } = await approve('Itself');
  const read = await taskOf(cloud.database, id);
  expect((await claim()).task).toMatchObject({ id });
  expect(await waitsFor(cloud.database, read, robin.user.id)).toMatchObject({ reason: 'moment' });
});
