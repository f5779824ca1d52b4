import { afterAll, beforeAll, expect, test } from 'vitest';
import { SITEGROUND_PORT, siteGroundRequests, websiteRequests } from '../../shared/cloud/index.ts';
import { EXAMPLE_ACCOUNT, seedExample } from '../seed/index.ts';
import { PASSWORD, signInCookie, startTestCloud, type TestCloud } from '../test-cloud.ts';
import { saveServerSecret } from '../website-server/index.ts';
import { newKey } from './own-key.ts';
import { verifyWordPress } from './verify-wordpress.ts';
import { endCheck, websiteToCheck } from './website-check.ts';
import { installed } from './wordpress.ts';

let cloud: TestCloud;
beforeAll(async () => {
  cloud = await startTestCloud();
  await seedExample(cloud.database, cloud.signIn, PASSWORD);
}, 60_000);
afterAll(() => cloud?.close());

test('a disabled website stays so, whatever a check finds and wherever it moves', async () => {
  const { database } = cloud;
  const person = cloud.caller(await signInCookie(cloud.origin, EXAMPLE_ACCOUNT));
  const site = await database
    .selectFrom('websites')
    .innerJoin('site_environments', 'site_id', 'websites.id')
    .select(['websites.id', 'workspace_id', 'hosting_id', 'lifecycle_revision', 'revision'])
    .where('name', '=', 'Harbor Bakery')
    .executeTakeFirstOrThrow();
  const place = { org: site.workspace_id, site: site.id };
  const state = async () =>
    (
      await database
        .selectFrom('websites')
        .select('status')
        .where('id', '=', site.id)
        .executeTakeFirstOrThrow()
    ).status;

  const checked = await websiteToCheck(database, site.hosting_id, site.id);
  const expectedRevision = site.lifecycle_revision;
  await person.ask(websiteRequests.disable, { ...place, body: { expectedRevision } });
  const folder = { sitePath: '/srv/site', phpBinary: 'php' };
  const found = { wordpress: '6.8', wpCli: '2.12', home: checked.url };
  const refused = { ok: false, error: expect.stringContaining('This website is disabled.') };
  expect(
    await endCheck(database, checked, { verified: installed(found, folder, checked) }),
  ).toEqual(refused);
  const seen = { fingerprint: '', trustServer: false, siteId: site.id };
  expect(
    // No server is asked.
    await verifyWordPress({ database } as never, site.hosting_id, { ...folder, ...seen }),
  ).toEqual(refused);

  const other = await database
    .selectFrom('hosting_servers')
    .innerJoin('hostings', 'hostings.id', 'hosting_id')
    .select('hosting_servers.id')
    .where('workspace_id', '=', site.workspace_id)
    .where('hosting_id', '!=', site.hosting_id)
    .executeTakeFirstOrThrow();
  const move = {
    serverId: other.id,
    environment: 'production',
    expectedRevision: site.revision,
  } as const;
  await person.ask(websiteRequests.setEnvironment, { ...place, body: move });
  expect(await state()).toBe('disabled');
  const restored = { expectedRevision: expectedRevision + 1 };
  await person.ask(websiteRequests.restore, { ...place, body: restored });
  expect(await state()).toBe('not-connected');
});

test('a SiteGround server that does not answer is told as that', async () => {
  const { database } = cloud;
  const person = cloud.caller(await signInCookie(cloud.origin, EXAMPLE_ACCOUNT));
  const site = await database
    .selectFrom('websites')
    .select(['id', 'workspace_id', 'hosting_id', 'url'])
    .where('name', '=', 'Pinewood Dental')
    .executeTakeFirstOrThrow();
  const hostname = `ssh.${new URL(site.url).hostname}`;
  const { id: serverId } = await database
    .insertInto('hosting_servers')
    .values({ hosting_id: site.hosting_id, name: hostname, status: 'verified' })
    .returning('id')
    .executeTakeFirstOrThrow();
  const key = newKey();
  await saveServerSecret(cloud, site.hosting_id, { privateKey: key.private }, serverId);
  const access = {
    hostname,
    port: SITEGROUND_PORT,
    username: 'u1',
    publicKey: key.public,
    fingerprint: 'SHA256:one',
    verifiedAt: new Date().toISOString(),
  };
  const connection = JSON.stringify({ sitegroundAccess: { servers: { [serverId]: access } } });
  await database
    .updateTable('hostings')
    .set({ connection })
    .where('id', '=', site.hosting_id)
    .execute();
  expect(
    await person.send(siteGroundRequests.connectWebsite, {
      org: site.workspace_id,
      hosting: site.hosting_id,
      body: { siteId: site.id },
    }),
  ).toMatchObject({ ok: false, error: expect.stringContaining('server does not answer') });
});
