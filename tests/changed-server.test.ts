import { readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { saveServerSecret } from '../cloud/website-server/index.ts';
import {
  hostingRequests,
  websiteAccessRequests,
  websiteRequests,
  workspaceRequests,
} from '../shared/cloud/index.ts';
import { exampleSitePath, PASSWORD_HOST } from '../shared/example-websites.ts';
import { PASSWORD_ACCOUNT } from '../stand-ins/website-server/index.ts';
import { hasSshServer, startServedWebsites } from './support/website-server.ts';

let world: Awaited<ReturnType<typeof startServedWebsites>>;
let place: { org: string; hosting: string };
beforeAll(async () => {
  world = await startServedWebsites();
  const { id } = await world.cloud.database
    .selectFrom('hostings')
    .select('id')
    .where('name', '=', 'Studio server')
    .executeTakeFirstOrThrow();
  place = { org: world.site.workspace_id, hosting: id };
});
afterAll(() => world?.close());

const websiteAt = async (url: string) => {
  const { sites } = await world.person.ask(workspaceRequests.snapshot, { org: place.org });
  const site = sites.find((known) => known.url === url);
  if (!site) throw new Error(`${url} is not in the workspace.`);
  return site;
};
const isReached = async (url: string) => {
  const site = (await websiteAt(url)).id;
  const access = await world.person.ask(websiteAccessRequests.terminalAccess, {
    org: place.org,
    site,
  });
  return access.id !== null;
};
const stateOf = async (url: string) => [(await websiteAt(url)).status, await isReached(url)];

const [FOUND, LOST] = [
  ['verified', true],
  ['not-connected', false],
];

test.skipIf(!hasSshServer)(
  'websites count as connected on another server once each was found there',
  async () => {
    const { person, server } = world;
    const { ssh } = (await person.ask(hostingRequests.connectionContext, place)).connection;
    const { hostname = '', port = 22, username = '', fingerprint = '' } = ssh ?? {};
    const verify = async (seen: string) =>
      person.ask(hostingRequests.verifyServer, {
        ...place,
        body: { fingerprint: seen, trustServer: true },
      });
    expect(await stateOf('https://harborbakery.example')).toEqual(FOUND);

    const elsewhere = { hostname: PASSWORD_HOST, port: 22, username: PASSWORD_ACCOUNT.username };
    const { password } = PASSWORD_ACCOUNT;
    await person.ask(hostingRequests.saveAccess, {
      ...place,
      body: { server: elsewhere, method: 'password', password },
    });
    await person.ask(hostingRequests.readIdentity, place);
    const { nextSsh } = (await person.ask(hostingRequests.connectionContext, place)).connection;
    expect(await verify(nextSsh?.pendingFingerprint ?? '')).toMatchObject({ ok: true });
    for (const url of ['https://harborbakery.example', 'https://northtrail.example'])
      expect(await stateOf(url)).toEqual(LOST);

    await person.ask(hostingRequests.saveAccess, {
      ...place,
      body: { server: { hostname, port, username }, method: 'trellane-key' },
    });
    const back = (await person.ask(hostingRequests.connectionContext, place)).connection.nextSsh;
    const keys = join(dirname(server.home), 'servers', hostname, 'authorized-keys');
    writeFileSync(keys, `${readFileSync(keys, 'utf8')}${back?.publicKey}\n`);
    await person.ask(hostingRequests.readIdentity, place);
    expect(await verify(fingerprint)).toMatchObject({ ok: true });
    await expect.poll(() => stateOf('https://northtrail.example')).toEqual(FOUND);
  },
);

test.skipIf(!hasSshServer).each(['ssh', 'admHostKeys', 'godaddy', 'sitegroundAccess'] as const)(
  'nobody works on a stranger’s WordPress behind a new server (%s)',
  async (kind) => {
    const { person, cloud, server } = world;
    const { database } = cloud;
    const { privateKey = '', username = '' } = server.servers['server1.studio.example'] ?? {};
    const isShared = kind === 'ssh';
    const { id: serverId } = await database
      .insertInto('hosting_servers')
      .values({ hosting_id: place.hosting, name: kind, status: 'verified', legacy: isShared })
      .returning('id')
      .executeTakeFirstOrThrow();
    const access = {
      hostname: 'server1.studio.example',
      port: 22,
      username,
      publicKey: 'ssh-ed25519 AAAA',
      fingerprint: 'SHA256:before',
      verifiedAt: new Date().toISOString(),
    };
    const own = { [serverId]: access };
    const connection = {
      ssh: { ssh: { ...access, method: 'trellane-key' } },
      admHostKeys: { admHostKeys: own },
      godaddy: { godaddy: { servers: own } },
      sitegroundAccess: { sitegroundAccess: { servers: own } },
    }[kind];
    await saveServerSecret(cloud, place.hosting, { privateKey }, isShared ? null : serverId);
    await database
      .updateTable('hostings')
      .set({ connection: JSON.stringify(connection) })
      .where('id', '=', place.hosting)
      .execute();
    const [moved, same, disabled] = await Promise.all([
      websiteAt('https://harborbakery.example'),
      websiteAt('https://northtrail.example'),
      websiteAt('https://staging.harborbakery.example'),
    ]);
    await database
      .updateTable('site_environments')
      .set({ server_id: serverId })
      .where('site_id', 'in', [moved.id, same.id, disabled.id])
      .execute();
    const change = (changes: number) => ({
      org: place.org,
      site: disabled.id,
      body: { expectedRevision: disabled.lifecycle_revision + changes },
    });
    await person.ask(websiteRequests.disable, change(0));

    const folderOf = ({ url }: { url: string }) =>
      exampleSitePath(server.home, new URL(url).hostname);
    const files = [moved, disabled].map((site) => join(folderOf(site), '../site-data.json'));
    const other = `${kind.toLowerCase()}.example`;
    for (const file of files)
      writeFileSync(
        file,
        readFileSync(file, 'utf8').replace(/"home": "[^"]*"/, `"home": "https://${other}"`),
      );
    const check = (trusted?: string) =>
      person.ask(hostingRequests.checkServer, {
        ...place,
        body: { serverId, ...(trusted && { trusted }) },
      });
    expect(await check()).toMatchObject({ ok: false });
    const saved = (await person.ask(hostingRequests.connectionContext, place)).connection;
    const shown = { ...saved.ssh, ...saved.admHostKeys?.[serverId] };
    const others = { ...saved.godaddy?.servers, ...saved.sitegroundAccess?.servers }[serverId];
    const trusted = others?.pendingFingerprint ?? shown.pendingFingerprint;
    expect(await check(trusted)).toMatchObject({ ok: true });
    await expect.poll(() => stateOf(same.url)).toEqual(FOUND);
    const stranger = {
      status: 'not-connected',
      last_check_error: expect.stringContaining(`belongs to ${other}`),
    };
    await expect.poll(() => websiteAt(moved.url)).toMatchObject(stranger);
    expect(await isReached(moved.url)).toBe(false);
    await person.ask(websiteRequests.restore, change(1));
    await expect.poll(() => websiteAt(disabled.url)).toMatchObject(stranger);

    // Another check asks nobody, and finds the same.
    expect(await check()).toMatchObject({ ok: true });
    expect(await stateOf(moved.url)).toEqual(LOST);

    // The person says that it is the website.
    for (const site of [moved, disabled]) {
      const body = { sitePath: folderOf(site) };
      expect(
        await person.ask(websiteRequests.setFolder, { org: place.org, site: site.id, body }),
      ).toEqual({ ok: true, changed: false });
      expect(await stateOf(site.url)).toEqual(FOUND);
    }
  },
);
