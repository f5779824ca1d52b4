import { afterAll, beforeAll, expect, test } from 'vitest';
import { secretsWithKeys } from '../base/secrets.ts';
import { Access } from '../rights/index.ts';
import { startTestCloud, type TestCloud } from '../test-cloud.ts';
import { saveServerSecret, serverFor, serverOf, serverSecretOf, sharedServerOf } from './place.ts';

let cloud: TestCloud;
beforeAll(async () => {
  cloud = await startTestCloud();
});
afterAll(() => cloud.close());

test('an access outlasts a change of the key, and has to be saved again where the former key is lost', async () => {
  const { database } = cloud;
  const [former, next] = [1, 2].map((byte) => Buffer.alloc(32, byte).toString('base64'));
  const before = secretsWithKeys(`${former}`);
  const workspace = await database
    .insertInto('workspaces')
    .values({ name: 'Studio' })
    .returning('id')
    .executeTakeFirstOrThrow();
  const { id } = await database
    .insertInto('hostings')
    .values({ workspace_id: workspace.id, name: 'Server', provider: 'manual' })
    .returning('id')
    .executeTakeFirstOrThrow();
  const secret = { password: 'shared' };
  await saveServerSecret({ database, secrets: before }, id, secret);
  const rotated = { database, secrets: secretsWithKeys(`${next},${former}`) };
  expect(await serverSecretOf(rotated, id)).toEqual(secret);
  const lost = { database, secrets: secretsWithKeys(`${next}`) };
  await expect(serverSecretOf(lost, id)).rejects.toMatchObject({
    status: 409,
    message: expect.stringContaining('Save the access again'),
  });
  await saveServerSecret(rotated, id, secret);
  expect(await serverSecretOf(lost, id)).toEqual(secret);
});

test('a website is reached by its server’s own access, and by the hosting’s where that has none', async () => {
  const { database } = cloud;
  const insert = async <Table extends 'workspaces' | 'hostings' | 'hosting_servers' | 'websites'>(
    table: Table,
    values: object,
  ) => {
    const { id } = await database
      .insertInto(table)
      .values(values as never)
      .returning('id')
      .executeTakeFirstOrThrow();
    return String(id);
  };
  const workspace_id = await insert('workspaces', { name: 'Studio' });
  const hosting_id = await insert('hostings', {
    workspace_id,
    name: 'Account',
    provider: 'siteground',
    status: 'verified',
  });
  const access = { port: 22, username: 'site', publicKey: 'key', fingerprint: 'SHA256:known' };
  const siteOn = async (server: string) => {
    const server_id = await insert('hosting_servers', { hosting_id, name: server, status: '' });
    const site_id = await insert('websites', {
      workspace_id,
      hosting_id,
      name: server,
      url: `https://${server}`,
      verification: JSON.stringify({ sitePath: '/site' }),
    });
    await database
      .insertInto('site_environments')
      .values({ site_id, server_id, environment: 'production' })
      .execute();
    return { site_id, server_id };
  };
  const [first, second, third] = [await siteOn('one'), await siteOn('two'), await siteOn('three')];
  const own = { ...access, hostname: 'own', verifiedAt: new Date().toISOString() };
  const connection = {
    ssh: { ...own, hostname: 'shared', method: 'trellane-key' },
    sitegroundAccess: {
      servers: { [second.server_id]: own, [third.server_id]: { ...own, verifiedAt: undefined } },
    },
  };
  await database
    .updateTable('hostings')
    .set({ connection: JSON.stringify(connection) })
    .execute();
  for (const server_id of [null, second.server_id, third.server_id])
    await saveServerSecret(cloud, hosting_id, { password: server_id ?? 'shared' }, server_id);

  const signInOf = async ({ site_id }: { site_id: string }) =>
    (await serverOf(cloud, site_id))?.signIn;
  expect(await signInOf(first)).toMatchObject({
    hostname: 'shared',
    secret: { password: 'shared' },
  });
  expect(await signInOf(second)).toMatchObject({
    hostname: 'own',
    secret: { password: second.server_id },
  });
  expect(await signInOf(third)).toBeUndefined();

  await database
    .updateTable('websites')
    .set({ status: 'disabled' })
    .where('id', '=', first.site_id)
    .execute();
  expect(await signInOf(first)).toBeUndefined();
  expect(await sharedServerOf(cloud, first.site_id, { evenDisabled: true })).toBeDefined();

  // Whoever has access to one website alone must not come to its neighbours.
  const site = { id: second.site_id, hosting_id };
  const grant = { access: 'operate', site_id: null, hosting_id: null, is_given: true } as const;
  const withGrant = (place: object) =>
    serverFor(cloud, new Access(workspace_id, undefined, [{ ...grant, ...place }]), site);
  expect(await withGrant({ hosting_id })).toMatchObject({ signIn: { username: 'site' } });
  expect(await withGrant({ site_id: site.id })).toBeUndefined();
  await database
    .insertInto('website_keys')
    .values({
      site_id: site.id,
      state: 'verified',
      username: 'trellane-two',
      sealed: cloud.secrets.seal('key'),
    })
    .execute();
  expect(await withGrant({ site_id: site.id })).toMatchObject({
    signIn: { username: 'trellane-two' },
    isOwn: true,
  });
});
