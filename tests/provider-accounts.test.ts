import { randomUUID } from 'node:crypto';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { seal } from '../browser-extension/seal.ts';
import type { TestCloud } from '../cloud/test-cloud.ts';
import {
  admToolsRequests,
  appOperationRequests,
  chatRequests,
  cloudwaysRequests,
  explorationRequests,
  type HostingProvider,
  hostingRequests,
  type SealedToken,
  websiteRequests,
} from '../shared/cloud/index.ts';
import { startProvidersForCloud } from './support/hosting-providers.ts';
import { hasSshServer, startServedWebsites } from './support/website-server.ts';

let world: Awaited<ReturnType<typeof startServedWebsites>>;
let providers: Awaited<ReturnType<typeof startProvidersForCloud>>;
let cloud: TestCloud;
beforeAll(async () => {
  if (!hasSshServer) return;
  world = await startServedWebsites();
  ({ cloud } = world);
  providers = await startProvidersForCloud(world.server.programs);
});
afterAll(async () => {
  await providers?.close();
  await world?.close();
});

async function add(provider: HostingProvider) {
  const org = world.site.workspace_id;
  const body = { name: provider, provider };
  const { id: hosting } = await world.person.ask(hostingRequests.create, { org, body });
  const place = { org, hosting };
  const context = () => world.person.ask(hostingRequests.connectionContext, place);
  return { place, context };
}

test.skipIf(!hasSshServer)(
  'the websites of an ADM Tools account are connected with a key, and with a password only where none is taken',
  async () => {
    const { person } = world;
    const { admTools, servers } = providers;
    const { place, context } = await add('adm-tools');
    const save = (token: string) =>
      person.send(admToolsRequests.saveToken, { ...place, body: { token } });
    expect(await save('a-token-of-somebody-else')).toMatchObject({
      status: 409,
      error: expect.stringContaining('did not accept this API token (HTTP 401)'),
    });
    const token = admTools.giveToken();
    expect(await save(token)).toMatchObject({ status: 200 });
    const found = (await context()).connection.api?.websites ?? [];
    const connect = async (host: string) => {
      const { id = '' } = found.find(({ hostname }) => hostname === host) ?? {};
      const body = { hostingId: place.hosting, discoveredWebsiteId: id };
      return person.ask(websiteRequests.create, { org: place.org, body });
    };

    const [first, second] = await Promise.all([
      connect('www.lanternpress.example'),
      connect('tidemill.example'),
    ]);
    expect([first, second]).toMatchObject([{ status: 'verified' }, { status: 'verified' }]);
    expect(servers.keys('studio4101')).toHaveLength(1);
    expect(await connect('tidemill.example')).toMatchObject({ id: second.ok && second.id });
    const agent = await agentOf(place);
    const { result } = await agent('hosting.provider.call', { tool: 'list_websites' });
    const { websites } = result as { websites: { websiteId: string; hostname: string }[] };
    const old = websites.find(({ hostname }) => hostname === 'oldharbor.example');
    const added = await agent('site.create', {
      hostingId: place.hosting,
      discoveredWebsiteId: old?.websiteId,
    });
    expect(added.result).toMatchObject({ status: 'verified', serverAccess: 'password' });
    const { siteId } = added.result as { siteId: string };
    expect(await agent('site.adm.connect', { siteId })).toMatchObject({ state: 'succeeded' });
    expect(await connect('coldharbour.example')).toMatchObject({
      ok: false,
      error: expect.stringContaining('did not return a usable SSH login'),
    });
    expect((await context()).sites).toHaveLength(3);

    const recheck = () => person.ask(admToolsRequests.recheck, place);
    expect(await recheck()).toEqual({ ok: true });
    admTools.giveToken();
    const refresh = () => person.ask(explorationRequests.begin, { ...place, body: {} });
    expect(await refresh()).toMatchObject({ ok: false });
    expect((await context()).connection.api).toBeDefined();
    expect(await recheck()).toMatchObject({ ok: false });
    expect((await context()).connection.api).toBeUndefined();
    await expectNowhere(token);
  },
  60_000,
);

test.skipIf(!hasSshServer)(
  'a Cloudways application is proved with the key that a person has placed, and its account by a sealed token',
  async () => {
    const { person } = world;
    const { place, context } = await add('cloudways');
    const body = { runId: randomUUID() };
    const ofRun = { ...place, body };
    const grant = await person.ask(cloudwaysRequests.open, ofRun);
    if (!('publicKey' in grant)) throw new Error('There is no authorization to use again.');
    const token = providers.cloudways.giveToken([
      'GET apps/flexible',
      'GET app/{appId}',
      'GET app/getAppSshPerms',
    ]);
    const envelope = (await seal(token, grant)) as SealedToken;
    const save = () =>
      person.send(cloudwaysRequests.saveToken, { ...place, body: { ...body, envelope } });
    expect(await save()).toMatchObject({ status: 200 });
    expect(await save()).toMatchObject({ status: 409 });
    const { applications } = await person.ask(cloudwaysRequests.applications, ofRun);
    expect(applications.map(({ id }) => id)).toEqual(['4005', '512']);
    const select = (applicationId: string) =>
      person.send(cloudwaysRequests.select, { ...place, body: { ...body, applicationId } });
    const readiness = async () => (await person.ask(cloudwaysRequests.sshReadiness, ofRun)).result;
    const verify = () => person.ask(cloudwaysRequests.verifyWebsite, ofRun);
    expect(await select('77')).toMatchObject({ status: 409 });
    await select('512');
    expect(await readiness()).toBe('ssh-disabled');
    await select('4005');
    expect(await readiness()).toBe('ready');
    expect(await verify()).toMatchObject({ reason: 'website-key-required' });

    const hostname = 'studio.cloudways-server.example';
    await providers.placeKey(person, place, { hostname, username: 'fernfox', port: 22 });
    expect(await verify()).toEqual({ verified: true });
    expect((await context()).sites).toMatchObject([{ name: 'Fern & Fox', status: 'verified' }]);
    await select('512');
    expect(await verify()).toMatchObject({ reason: 'website-key-required' });

    await person.ask(cloudwaysRequests.cancel, ofRun);
    expect(await select('4005')).toMatchObject({ status: 409 });
    const again = { ...place, body: { runId: randomUUID() } };
    expect(await person.ask(cloudwaysRequests.open, again)).toMatchObject({ reuse: true });
    await expectNowhere(token);
    providers.cloudways.withdrawTokens();
    expect(await person.send(cloudwaysRequests.applications, again)).toMatchObject({ status: 409 });
    expect(await person.ask(cloudwaysRequests.status, place)).toMatchObject({
      accountAuthorized: false,
    });
  },
  60_000,
);

/** An agent of a General conversation, as the app carries out what it asks for. */
async function agentOf({ org, hosting }: { org: string; hosting: string }) {
  const { person } = world;
  const body = { title: 'Websites', siteId: null };
  const { id: chat } = await person.ask(chatRequests.create, { org, body });
  const asked = {
    role: 'user',
    content: 'Connect it',
    provider: null,
    status: 'complete',
  } as const;
  const { id: incidentId } = await person.ask(chatRequests.saveMessage, {
    org,
    chat,
    body: { id: randomUUID(), ...asked },
  });
  return (operation: string, data: Record<string, unknown>) =>
    person.ask(appOperationRequests.run, {
      org,
      body: {
        requestId: randomUUID(),
        operation,
        ...(operation !== 'site.create' && { resourceId: hosting }),
        data,
        sourceChatId: chat,
        incidentId,
      },
    });
}

/** What opens an account lies in no table as it is. */
async function expectNowhere(secret: string) {
  const tables = ['hostings', 'provider_tokens', 'hosting_secrets'] as const;
  for (const table of tables) {
    const rows = await cloud.database.selectFrom(table).selectAll().execute();
    expect(JSON.stringify(rows)).not.toContain(secret);
  }
}
