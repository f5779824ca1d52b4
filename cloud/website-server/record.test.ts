import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import { placeHandedOverWebsite, seedExample } from '../seed/index.ts';
import { PASSWORD, startTestCloud } from '../test-cloud.ts';
import { commandRecord } from './record.ts';

test('a backup is known as the website’s own, or another’s, unless that one is gone or may have moved', async () => {
  const cloud = await startTestCloud();
  const { database } = cloud;
  await seedExample(database, cloud.signIn, PASSWORD);
  // The same WordPress stands in another workspace, too.
  await placeHandedOverWebsite(cloud, PASSWORD);
  const connection = JSON.stringify({ ssh: { fingerprint: 'SHA256:studio' } });
  await database.updateTable('hostings').set({ connection }).execute();
  const siteNamed = (name: string) =>
    database
      .selectFrom('websites')
      .select(['id', 'url', 'hosting_id', 'workspace_id'])
      .where('name', '=', name)
      .executeTakeFirstOrThrow();
  const site = await siteNamed('Harbor Bakery');
  const { id: moved } = await database
    .insertInto('websites')
    .values({
      ...site,
      id: undefined,
      name: 'Moved',
      verification: JSON.stringify({ sitePath: '/new' }),
    })
    .returning('id')
    .executeTakeFirstOrThrow();
  const user = await database.selectFrom('users').select('id').executeTakeFirstOrThrow();
  const access = await database
    .insertInto('project_runs')
    .values({ site_id: site.id, workspace_id: site.workspace_id, user_id: user.id })
    .returning('id')
    .executeTakeFirstOrThrow();

  const record = commandRecord(cloud, () => null);
  const isOwn = (of: string) =>
    record.begin(
      randomUUID(),
      { accessId: access.id },
      `TRELLANE_PUTS_BACK=1 TRELLANE_BRINGS_BACK=1; TRELLANE_BACKUP="${of} 2026-01-02T03:04:05Z whole"; cd .`,
    );
  expect(await isOwn(site.id)).toBe(true);
  expect(await isOwn((await siteNamed('Harbor Bakery shop')).id)).toBe(true);
  expect(await isOwn((await siteNamed('Bakery staging')).id)).toBe(false);
  expect(await isOwn(moved)).toBeUndefined();
  expect(await isOwn(randomUUID())).toBeUndefined();
  await cloud.close();
});
