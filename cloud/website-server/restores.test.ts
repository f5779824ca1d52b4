import { randomUUID } from 'node:crypto';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { EXAMPLE_ACCOUNT, seedExample } from '../seed/index.ts';
import { PASSWORD, startTestCloud, type TestCloud } from '../test-cloud.ts';
import { type ServerPlace, saveServerSecret } from './place.ts';
import { commandRecord } from './record.ts';
import { closing, followedRestores, restoredSince, restoring } from './restores.ts';

let cloud: TestCloud;
beforeAll(async () => {
  cloud = await startTestCloud();
  await seedExample(cloud.database, cloud.signIn, PASSWORD);
});
afterAll(() => cloud.close());

test('a restore counts as running until its website is open, and one instance asks for everybody', async () => {
  const { database } = cloud;
  const site = await database
    .selectFrom('websites')
    .innerJoin('members', 'members.workspace_id', 'websites.workspace_id')
    .innerJoin('users', 'users.id', 'members.user_id')
    .select(['websites.id', 'hosting_id', 'websites.workspace_id', 'user_id'])
    .where('websites.name', '=', 'Harbor Bakery')
    .where('email', '=', EXAMPLE_ACCOUNT)
    .executeTakeFirstOrThrow();
  const ssh = { hostname: 'one', port: 22, username: 'site', fingerprint: 'SHA256:known' };
  const connection = { ssh: { ...ssh, publicKey: 'key', verifiedAt: new Date().toISOString() } };
  await database
    .updateTable('hostings')
    .set({ connection: JSON.stringify(connection) })
    .where('id', '=', site.hosting_id)
    .execute();
  await saveServerSecret(cloud, site.hosting_id, { password: 'shared' });
  const { id: accessId } = await database
    .insertInto('project_runs')
    .values({ site_id: site.id, workspace_id: site.workspace_id, user_id: site.user_id })
    .returning('id')
    .executeTakeFirstOrThrow();

  let said = 'underWay';
  let asked = 0;
  const run = async ({ signIn }: ServerPlace) => {
    asked++;
    if (said === 'away') throw new Error('The server does not answer.');
    const stdout = signIn.username === 'site' ? said : 'shut';
    return { exitCode: 0, stdout: `${stdout}\n`, stderr: '', truncated: false };
  };
  const instances = [1, 2].map(() => followedRestores({ ...cloud, run }));
  const [instance] = instances;
  const stand = async () => ({
    runs: (await restoring(database, site.id).executeTakeFirst()) !== undefined,
    closed: (await closing(database).select('website_state').execute()).map(
      ({ website_state }) => website_state,
    ),
  });
  const look = async (answer: string) => {
    said = answer;
    await instance?.look(site.id);
    return stand();
  };

  const record = commandRecord(cloud, () => null);
  const restore = randomUUID();
  const begun = new Date();
  await record.begin(restore, { accessId }, 'TRELLANE_PUTS_BACK=1 TRELLANE_BRINGS_BACK=1; cd .');
  for (const one of instances) one.follow();
  await expect.poll(stand).toEqual({ runs: true, closed: ['underWay'] });
  expect(asked).toBe(1);
  for (const one of instances) one.close();

  // Killed with its server, which is away at first, and then has no room.
  await record.end(restore, 137);
  expect(await stand()).toEqual({ runs: true, closed: ['underWay'] });
  expect(await look('away')).toEqual({ runs: true, closed: ['puttingBack'] });
  expect(await look('full')).toEqual({ runs: true, closed: ['full'] });
  expect(await look('away')).toEqual({ runs: true, closed: ['full'] });
  // A login that the website has got since sees only that it is closed.
  const sealed = cloud.secrets.seal('own key');
  await database
    .insertInto('website_keys')
    .values({ site_id: site.id, state: 'verified', username: 'own', sealed })
    .execute();
  expect(await look('full')).toEqual({ runs: true, closed: ['full'] });
  expect(await look('before')).toEqual({ runs: false, closed: [] });
  expect(await restoredSince(database, site.id, begun)).toBe(true);
  expect(await restoredSince(database, site.id, new Date())).toBe(false);

  // One that was refused has changed nothing, and nobody has to make a backup again for it.
  await database.deleteFrom('server_commands').execute();
  const refused = randomUUID();
  await record.begin(refused, { accessId }, 'TRELLANE_PUTS_BACK=1 TRELLANE_BRINGS_BACK=1; cd .');
  await record.end(refused, 1);
  expect(await look('untouched')).toEqual({ runs: false, closed: [] });
  expect(await restoredSince(database, site.id, begun)).toBe(false);

  // The server is still busy with the look before.
  const cutOff = randomUUID();
  let looks = 0;
  const busy = followedRestores({ ...cloud, run: () => new Promise(() => looks++) });
  await record.begin(cutOff, { accessId }, 'TRELLANE_PUTS_BACK=1 TRELLANE_BRINGS_BACK=1; cd .');
  busy.follow();
  await expect.poll(() => looks).toBe(1);
  await record.end(cutOff, 137);
  busy.follow();
  await expect.poll(stand).toEqual({ runs: true, closed: ['puttingBack'] });
  busy.close();
});
