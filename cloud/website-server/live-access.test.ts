import { randomUUID } from 'node:crypto';
import { afterAll, beforeAll, expect, test } from 'vitest';
import {
  EXAMPLE_ACCOUNT,
  EXAMPLE_CLIENT,
  placeHandedOverWebsite,
  seedExample,
} from '../seed/index.ts';
import { PASSWORD, startTestCloud, type TestCloud } from '../test-cloud.ts';
import { othersAtWork } from './live-access.ts';
import { commandRecord } from './record.ts';

let cloud: TestCloud;
beforeAll(async () => {
  cloud = await startTestCloud();
  await seedExample(cloud.database, cloud.signIn, PASSWORD);
  await placeHandedOverWebsite(cloud, PASSWORD);
  const connection = JSON.stringify({ ssh: { fingerprint: 'SHA256:studio' } });
  await cloud.database.updateTable('hostings').set({ connection }).execute();
});
afterAll(() => cloud.close());

test('whoever brings a website back learns of all that may change it, and no names of another workspace', async () => {
  const { database } = cloud;
  const idOf = async (email: string) =>
    (
      await database
        .selectFrom('users')
        .select('id')
        .where('email', '=', email)
        .executeTakeFirstOrThrow()
    ).id;
  const access = async (email: string, website: string) => {
    const site = await database
      .selectFrom('websites')
      .select(['id', 'hosting_id', 'workspace_id'])
      .where('name', '=', website)
      .executeTakeFirstOrThrow();
    const { id } = await database
      .insertInto('project_runs')
      .values({ site_id: site.id, workspace_id: site.workspace_id, user_id: await idOf(email) })
      .returning('id')
      .executeTakeFirstOrThrow();
    return { id, hostingId: site.hosting_id ?? '' };
  };
  const { id: own, hostingId } = await access(EXAMPLE_ACCOUNT, 'Harbor Bakery');
  const record = commandRecord(cloud, () => null);
  await record.begin(randomUUID(), { accessId: own }, 'its own command');
  expect(await othersAtWork(database, own)).toEqual([]);

  const { id: left } = await access(EXAMPLE_ACCOUNT, 'Harbor Bakery');
  expect(await othersAtWork(database, own)).toEqual([expect.stringMatching(/ in a terminal$/)]);
  const running = randomUUID();
  await record.begin(running, { accessId: left }, 'wp core update');
  await record.left(running, true);
  await database.deleteFrom('project_runs').where('id', '=', left).execute();
  const stillRuns = [expect.stringMatching(/^a command of .+ that still runs$/)];
  expect(await othersAtWork(database, own)).toEqual(stillRuns);
  await record.end(running, 0);

  const byHosting = randomUUID();
  const { id: chatId } = await database
    .selectFrom('chats')
    .select('id')
    .limit(1)
    .executeTakeFirstOrThrow();
  const reply = { userId: await idOf(EXAMPLE_ACCOUNT), chatId, incidentId: randomUUID() };
  const work = { hostingId, serverId: null, ...reply };
  await record.begin(byHosting, work, 'apt-get upgrade');
  expect(await othersAtWork(database, own)).toEqual(stillRuns);
  await record.end(byHosting, 0);

  // An Action that still makes its backup has no access yet.
  const task = await database
    .selectFrom('tasks')
    .innerJoin('websites', 'websites.id', 'site_id')
    .select(['tasks.id as task_id', 'site_id'])
    .where('websites.name', '=', 'Harbor Bakery')
    .executeTakeFirstOrThrow();
  const attempt = { ...task, phase: 'execute', device_id: randomUUID() } as const;
  await database
    .insertInto('task_attempts')
    .values({ ...attempt, user_id: await idOf(EXAMPLE_ACCOUNT) })
    .execute();
  expect(await othersAtWork(database, own)).toEqual([expect.stringMatching(/ in an Action$/)]);
  await database.deleteFrom('task_attempts').execute();

  await access(EXAMPLE_CLIENT, 'Harbor Bakery shop');
  expect(await othersAtWork(database, own)).toEqual(['somebody of another workspace']);
});
