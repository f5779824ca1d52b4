import { afterAll, beforeAll, expect, test } from 'vitest';
import { SITEGROUND_PORT, siteGroundRequests, websiteRequests } from '../../shared/cloud/index.ts';
import { EXAMPLE_ACCOUNT, seedExample } from '../seed/index.ts';
import {
  type Caller,
  PASSWORD,
  signInCookie,
  startTestCloud,
  type TestCloud,
} from '../test-cloud.ts';
import { saveServerSecret } from '../website-server/index.ts';
import { newKey } from './own-key.ts';
import { disconnect } from './saved-access.ts';
import { verifyWordPress } from './verify-wordpress.ts';
import { endCheck, websiteToCheck } from './website-check.ts';
import { installed } from './wordpress.ts';

let cloud: TestCloud;
let person: Caller;
beforeAll(async () => {
  cloud = await startTestCloud();
  await seedExample(cloud.database, cloud.signIn, PASSWORD);
  person = cloud.caller(await signInCookie(cloud.origin, EXAMPLE_ACCOUNT));
});
afterAll(() => cloud?.close());

const websiteNamed = (name: string) =>
  cloud.database
    .selectFrom('websites')
    .innerJoin('site_environments', 'site_id', 'websites.id')
    .select(['websites.id', 'workspace_id', 'hosting_id', 'url', 'status'])
    .select(['lifecycle_revision', 'revision'])
    .where('name', '=', name)
    .executeTakeFirstOrThrow();

test('a disabled website stays so, whatever a check finds and wherever it moves', async () => {
  const { database } = cloud;
  const site = await websiteNamed('Harbor Bakery');
  const place = { org: site.workspace_id, site: site.id };
  const state = async () => (await websiteNamed('Harbor Bakery')).status;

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

  const body = { sitePath: '/srv/other' };
  expect(await person.ask(websiteRequests.setFolder, { ...place, body })).toEqual(refused);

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

test('a disabled website is restored as connected only if its server still lets the service in', async () => {
  const { database } = cloud;
  const site = await websiteNamed('Pinewood Dental');
  const change = (changes: number) => ({
    org: site.workspace_id,
    site: site.id,
    body: { expectedRevision: site.lifecycle_revision + changes },
  });
  const restored = async () => (await websiteNamed('Pinewood Dental')).status;
  await person.ask(websiteRequests.disable, change(0));
  await person.ask(websiteRequests.restore, change(1));
  expect(await restored()).toBe('verified');
  await person.ask(websiteRequests.disable, change(2));
  const place = { hostingId: site.hosting_id, serverId: null };
  await disconnect(database, place, 'The server refuses the key.');
  await person.ask(websiteRequests.restore, change(3));
  expect(await restored()).toBe('not-connected');
});

test('what a check has seen on a former server says nothing of the one that has taken its place', async () => {
  const { database } = cloud;
  const site = await websiteNamed('North Trail Outfitters');
  const seen = {
    hostname: 'former.example',
    port: 22,
    username: 'trail',
    fingerprint: 'SHA256:one',
  };
  const former = { ...seen, method: 'trellane-key', verifiedAt: new Date().toISOString() };
  const end = async (changes: object, problem?: string) => {
    const connection = JSON.stringify({ ssh: { ...former, ...changes } });
    const hosting = database.updateTable('hostings').where('id', '=', site.hosting_id);
    await hosting.set({ connection }).execute();
    const savedAt = { hostingId: site.hosting_id, serverId: null };
    const checked = await websiteToCheck(database, site.hosting_id, site.id);
    const found = { wordpress: '6.8', wpCli: '2.12', home: site.url };
    const verified = installed(found, { sitePath: '/srv/trail', phpBinary: 'php' }, checked);
    const by = { ...seen, secret: { privateKey: '' }, savedAt };
    return endCheck(database, checked, problem ? { problem } : { verified }, by);
  };
  const elsewhere = [{ fingerprint: 'SHA256:other' }, { username: 'other' }, { verifiedAt: null }];
  for (const changes of elsewhere)
    await expect(end(changes)).rejects.toThrow('This access was changed elsewhere.');
  expect(await end({ hostname: 'new-address.example' })).toEqual({ ok: true });
  // That the server has refused the access is told as that, though nothing works by it any more.
  const refused = 'The server did not accept the key.';
  expect(await end({ verifiedAt: null }, refused)).toEqual({ ok: false, error: refused });
});

test('a SiteGround server that does not answer is told as that', async () => {
  const { database } = cloud;
  const site = await websiteNamed('Pinewood Dental');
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
