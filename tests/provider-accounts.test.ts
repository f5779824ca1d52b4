/*
 * Connects ADM Tools and Cloudways accounts to a test cloud, whose websites are reached over SSH,
 * and follows what people and agents may do with them. The tests share one cloud, one database and
 * the same providers, and run in order: websites and hostings of earlier tests are still there,
 * which is why some begin by deleting rows or by confirming that a repeated account is meant. Most
 * steps go through the same requests the app sends; the database is written directly to bring
 * about states that are hard to reach otherwise. Without an SSH server the tests are skipped.
 */
import { randomUUID } from 'node:crypto';
import { cpSync, readFileSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { seal } from '../browser-extension/seal.ts';
import type { TestCloud } from '../cloud/test-cloud.ts';
import {
  admToolsRequests,
  appOperationRequests,
  chatRequests,
  cloudwaysRequests,
  explorationRequests,
  hostingRequests,
  hostingToolRequests,
  type PermissionQuestion,
  preparedWorkspaceRequests,
  type SealedToken,
  websiteRequests,
} from '../shared/cloud/index.ts';
import type { HostingProvider } from '../shared/hosting-providers.ts';
import { startProvidersForCloud } from './support/hosting-providers.ts';
import { hasSshServer, startServedWebsites } from './support/website-server.ts';

let world: Awaited<ReturnType<typeof startServedWebsites>>;
let providers: Awaited<ReturnType<typeof startProvidersForCloud>>;
let cloud: TestCloud;
beforeAll(async () => {
  // Nothing is started when the tests are skipped; the optional calls in afterAll allow for that.
  if (!hasSshServer) return;
  world = await startServedWebsites();
  ({ cloud } = world);
  providers = await startProvidersForCloud(world.server.programs);
});
afterAll(async () => {
  await providers?.close();
  await world?.close();
});

/**
 * Each call makes another hosting, so several of one provider can stand side by side. context asks
 * the cloud anew every time and therefore shows what has been saved by then.
 */
async function add(provider: HostingProvider) {
  const org = world.site.workspace_id;
  const body = { name: provider, provider };
  const { id: hosting } = await world.person.ask(hostingRequests.create, { org, body });
  const place = { org, hosting };
  const context = () => world.person.ask(hostingRequests.connectionContext, place);
  return { place, context };
}

/** What the workspace's owner would read, had somebody else prepared it. */
async function leadingBeyond() {
  const { database } = cloud;
  const org = world.site.workspace_id;
  // The row is there for this one question. The delete takes every row of the table, so a test
  // cannot keep one of its own across this call.
  const prepared = { workspace_id: org, operation_id: randomUUID(), owner_email: '' };
  await database
    .insertInto('prepared_workspaces')
    .values({ ...prepared, claimed_at: new Date() })
    .execute();
  const answer = await world.person.ask(preparedWorkspaceRequests.savedAccess, { org });
  await database.deleteFrom('prepared_workspaces').execute();
  return answer.leadingBeyond;
}

test.skipIf(!hasSshServer)(
  'the websites of an ADM Tools account are connected with a key, and with a password only where none is taken',
  async () => {
    const { person } = world;
    const { admTools, servers } = providers;
    const { place, context } = await add('adm-tools');
    // Uses send because the status is checked, also that of a refusal.
    const save = (token: string) =>
      person.send(admToolsRequests.saveToken, { ...place, body: { token } });
    expect(await save('a-token-of-somebody-else')).toMatchObject({
      status: 409,
      error: expect.stringContaining('did not accept this API token (HTTP 401)'),
    });
    const token = admTools.giveToken();
    expect(await save(token)).toMatchObject({ status: 200 });
    expect(await leadingBeyond()).toContain(place.hosting);
    // The list is taken once. connect picks its ids from it to the end of the test, also after the
    // account has been refused.
    const found = (await context()).connection.api?.websites ?? [];
    const connect = async (host: string) => {
      // A hostname that was not found gives an empty id, so the request fails instead of
      // connecting another website.
      const { id = '' } = found.find(({ hostname }) => hostname === host) ?? {};
      const body = { hostingId: place.hosting, discoveredWebsiteId: id };
      return person.ask(websiteRequests.create, { org: place.org, body });
    };

    // Both are connected at the same moment, and the login studio4101 must still end up with one
    // key.
    const [first, second] = await Promise.all([
      connect('www.lanternpress.example'),
      connect('tidemill.example'),
    ]);
    expect([first, second]).toMatchObject([{ status: 'verified' }, { status: 'verified' }]);
    expect(servers.keys('studio4101')).toHaveLength(1);
    const tidemill = second.ok ? second.id : '';
    // Every change names the revision it starts from. Disabling at 1 makes it 2, which restoring
    // then has to name.
    const lifecycle = (expectedRevision: number) => ({
      org: place.org,
      site: tidemill,
      body: { expectedRevision },
    });
    await person.ask(websiteRequests.disable, lifecycle(1));
    const connectAgain = { ...place, body: { siteId: tidemill } };
    // Neither the entry in the provider's list nor the website's own id brings a disabled website
    // back by the way.
    for (const answer of [
      await connect('tidemill.example'),
      await person.ask(admToolsRequests.connectWebsite, connectAgain),
    ])
      expect(answer).toMatchObject({ ok: false, error: expect.stringContaining('disabled') });
    await person.ask(websiteRequests.restore, lifecycle(2));

    // Takes the connection away behind the cloud's back. Choosing the entry again must connect the
    // same website, with the id it had, and not add a second one.
    const unconnected = { status: 'not-connected', verified_at: null, connection: '{}' };
    await cloud.database
      .updateTable('websites')
      .set(unconnected)
      .where('id', '=', tidemill)
      .execute();
    expect(await connect('tidemill.example')).toMatchObject({
      id: tidemill,
      status: 'verified',
    });
    const agent = await agentOf(place);
    const { result } = await agent('hosting.provider.call', { tool: 'list_websites' });
    const { websites } = result as { websites: { websiteId: string; hostname: string }[] };
    // The websiteId in the agent's list is what site.create takes as discoveredWebsiteId.
    const old = websites.find(({ hostname }) => hostname === 'oldharbor.example');
    const added = await agent('site.create', {
      hostingId: place.hosting,
      discoveredWebsiteId: old?.websiteId,
    });
    // This login takes no key, so the website is reached by password, and connecting it once more
    // works the same way.
    expect(added.result).toMatchObject({ status: 'verified', serverAccess: 'password' });
    const { siteId } = added.result as { siteId: string };
    expect(await agent('site.adm.connect', { siteId })).toMatchObject({ state: 'succeeded' });
    // Here there is neither key nor password to use. The website is not added, which leaves the
    // three connected above.
    expect(await connect('coldharbour.example')).toMatchObject({
      ok: false,
      error: expect.stringContaining('did not return a usable SSH login'),
    });
    expect((await context()).sites).toHaveLength(3);

    // Each account's server is worked on by its own login.
    const { admHostKeys = {} } = (await context()).connection;
    // Runs pwd, on the server named by serverId if one is given.
    const look = async (place: { serverId?: string }) =>
      (await agent('hosting.server.execute', { command: 'pwd', ...place })).result;
    // With several servers, a command that names none is refused; none is picked for it.
    await expect(look({})).rejects.toThrow('This hosting has several servers.');
    // The folder that pwd prints contains the login's name, which shows whose login ran the
    // command.
    for (const [serverId, { username }] of Object.entries(admHostKeys))
      expect(await look({ serverId })).toMatchObject({ stdout: expect.stringContaining(username) });
    // One record per server: the refused command has left none.
    const recorded = cloud.database.selectFrom('server_commands').select('server_id');
    expect((await recorded.execute()).map(({ server_id }) => server_id).sort()).toEqual(
      Object.keys(admHostKeys).sort(),
    );

    // A staging website beside it is reached by the live one's access: the hosting has none of its own.
    const live = (await context()).sites.find(({ id }) => id === tidemill);
    // For a site path a/b/public, the folder a/b is copied to a/b.staging beside it, and the
    // staging path becomes a/b.staging/public.
    const folder = dirname(live?.connection.sitePath ?? '');
    cpSync(folder, `${folder}.staging`, { recursive: true });
    const staging = await agent('site.create', {
      hostingId: place.hosting,
      name: 'Tide Mill staging',
      url: 'https://staging.tidemill.example',
      sitePath: join(`${folder}.staging`, basename(live?.connection.sitePath ?? '')),
      stagingOf: tidemill,
    });
    expect(staging).toMatchObject({ state: 'succeeded' });

    // A refused token connects nothing, until it is taken again. What was found stays.
    const refused = { ok: false, error: expect.stringContaining('HTTP 401') };
    const recheck = () => person.ask(admToolsRequests.recheck, place);
    const refresh = () =>
      person.ask(explorationRequests.begin, { ...place, body: { byAgent: false } });
    // Boils the account down to two facts: whether it counts as connected, and how many websites
    // are known.
    const account = async () => {
      const { connectedAt, websites = [] } = (await context()).connection.api ?? {};
      return { isConnected: connectedAt !== undefined, found: websites.length };
    };
    const connected = { isConnected: true, found: found.length };
    // A refusal takes away the connection but not the list, so the number found stays the same.
    const withdrawn = { ...connected, isConnected: false };
    expect(await recheck()).toEqual({ ok: true });
    expect(await account()).toEqual(connected);
    // recheck has to come last: after it the account stays withdrawn, and the uses before it need
    // one that can be connected again.
    for (const use of [refresh, () => connect('tidemill.example'), recheck]) {
      // Giving out another token makes the provider refuse the saved one; giving that one again
      // further down makes it valid once more.
      admTools.giveToken();
      expect(await use()).toMatchObject(refused);
      expect(await account()).toEqual(withdrawn);
      admTools.giveToken(token);
      // After a refused refresh or connect the saved token is kept, and the next refresh restores
      // the account. After a refused recheck it is gone, so even a token that is valid again does
      // not help.
      const isForgotten = use === recheck;
      expect(await refresh()).toMatchObject({ ok: !isForgotten });
      expect(await account()).toEqual(isForgotten ? withdrawn : connected);
    }
    await expectNowhere(token);
  },
);

test.skipIf(!hasSshServer)(
  'another hosting of the same account cuts off nobody who works there, unless a person allows it',
  async () => {
    const { person } = world;
    const { database } = cloud;
    const token = providers.admTools.giveToken();
    // The first test has added this website. It has to go, so that connecting it starts from
    // nothing.
    await database.deleteFrom('websites').where('url', 'like', '%oldharbor%').execute();
    // Makes a separate hosting of the same account each time. isMeant answers beforehand the
    // question whether a second connection to one account is intended.
    async function connection() {
      const { place, context } = await add('adm-tools');
      await person.ask(admToolsRequests.saveToken, { ...place, body: { token, isMeant: true } });
      const websites = (await context()).connection.api?.websites ?? [];
      const { id = '' } = websites.find(({ hostname }) => hostname === 'oldharbor.example') ?? {};
      const listed = { hostingId: place.hosting, discoveredWebsiteId: id };
      // Left undefined, newPassword is dropped from the JSON, so the request carries no permission
      // to set one.
      const connect = (newPassword?: boolean) =>
        person.ask(websiteRequests.create, { org: place.org, body: { ...listed, newPassword } });
      // Tries the saved login at the hosting's first server, which shows whether this hosting can
      // still get in.
      const isLetIn = async () => {
        const [serverId = ''] = Object.keys((await context()).connection.admHostKeys ?? {});
        return (await person.ask(hostingRequests.checkServer, { ...place, body: { serverId } })).ok;
      };
      return { hosting: place.hosting, connect, isLetIn };
    }
    // Whoever is still signed in there to an account of before is asked whether they mean it.
    const { place: unsure } = await add('adm-tools');
    // Without isMeant the token is not connected, and the question names the hosting that has the
    // account already.
    expect(
      await person.ask(admToolsRequests.saveToken, { ...unsure, body: { token } }),
    ).toMatchObject({ connected: false, question: expect.stringMatching(/studio.*adm-tools has/) });
    const [one, other] = [await connection(), await connection()];
    // Two hostings want the same website at once. One adds it, and the other is told the id of the
    // website that exists.
    const answers = await Promise.all([one.connect(), other.connect()]);
    const added = answers.find(({ ok }) => ok);
    expect(answers.find(({ ok }) => !ok)).toMatchObject({ existing: added?.ok && added.id });
    // Both logins must work afterwards: the hosting that came second may not have locked the first
    // one out, nor the other way round.
    expect([await one.isLetIn(), await other.isLetIn()]).toEqual([true, true]);

    const elsewhere = await database
      .insertInto('workspaces')
      .values({ name: 'Another team' })
      .returning('id')
      .executeTakeFirstOrThrow();
    // Removed again, or the third hosting would be told of the existing website before any login
    // is tried.
    await database.deleteFrom('websites').where('url', 'like', '%oldharbor%').execute();
    // Hands every ADM Tools hosting so far to another workspace, so the next one finds an account
    // in use whose access it does not share.
    await database
      .updateTable('hostings')
      .set({ workspace_id: elsewhere.id })
      .where('provider', '=', 'adm-tools')
      .execute();
    const third = await connection();
    // A new password would shut out the other team, so the first attempt stops and asks. The
    // second carries the permission and goes through.
    expect(await third.connect()).toMatchObject({ ok: false, asks: 'new-password' });
    expect(await third.connect(true)).toMatchObject({ ok: true });
    expect(await third.isLetIn()).toBe(true);
  },
);

test.skipIf(!hasSshServer)(
  'a server that was moved is worked on again once a person has confirmed its new identity',
  async () => {
    const { person } = world;
    const { place, context } = await add('adm-tools');
    // Earlier tests have connected this account, so the save says at once that it is meant.
    const body = { token: providers.admTools.giveToken(), isMeant: true };
    await person.ask(admToolsRequests.saveToken, { ...place, body });
    // A folder is one website of the workspace, whichever hosting leads there.
    await cloud.database.deleteFrom('websites').where('url', 'like', '%tidemill%').execute();
    const { id = '' } =
      (await context()).connection.api?.websites.find(
        ({ hostname }) => hostname === 'tidemill.example',
      ) ?? {};
    const site = await person.ask(websiteRequests.create, {
      org: place.org,
      body: { hostingId: place.hosting, discoveredWebsiteId: id },
    });
    const siteId = site.ok ? site.id : '';
    const { connection } = await context();
    const [serverId = '', access] = Object.entries(connection.admHostKeys ?? {})[0] ?? [];
    // The server itself stays as it is. The saved fingerprint is replaced instead, which makes the
    // real one look like a change.
    const moved = { ...access, fingerprint: 'SHA256:before' };
    await cloud.database
      .updateTable('hostings')
      .set({ connection: JSON.stringify({ ...connection, admHostKeys: { [serverId]: moved } }) })
      .where('id', '=', place.hosting)
      .execute();

    const refused = { ok: false, error: expect.stringContaining('another identity') };
    const connect = { ...place, body: { siteId } };
    expect(await person.ask(admToolsRequests.connectWebsite, connect)).toMatchObject(refused);
    // The key trusted is left out unless a fingerprint is given: spreading undefined adds nothing
    // to the body.
    const check = (trusted?: string) =>
      person.ask(hostingRequests.checkServer, {
        ...place,
        body: { serverId, ...(trusted && { trusted }) },
      });
    // A plain check is refused but notes the fingerprint the server has shown. Confirming any
    // other than that one, such as the saved "SHA256:before", is refused as well.
    expect(await check()).toMatchObject(refused);
    expect(await check('SHA256:before')).toMatchObject(refused);
    const shown = (await context()).connection.admHostKeys?.[serverId]?.pendingFingerprint;
    // What is offered for confirmation is the server's real fingerprint, the one saved before it
    // was replaced above.
    expect(shown).toBe(access?.fingerprint);
    expect(await check(shown)).toEqual({ ok: true });
    expect((await context()).connection.admHostKeys?.[serverId]).toMatchObject({
      fingerprint: shown,
      verifiedAt: expect.any(String),
    });
    expect(await person.ask(admToolsRequests.connectWebsite, connect)).toEqual({ ok: true });

    // Another website may lie there, which nobody has chosen by choosing its entry in the provider's list.
    const { connection: now, sites } = await context();
    // The data file lies beside the last part of the site path: for a/public it is
    // a/site-data.json. The former text is kept to be written back below.
    const file = join(sites[0]?.connection.sitePath ?? '', '../site-data.json');
    const data = readFileSync(file, 'utf8');
    writeFileSync(file, data.replace(/"home": "[^"]*"/, '"home": "https://stranger.example"'));
    await cloud.database
      .updateTable('hostings')
      .set({ connection: JSON.stringify({ ...now, admHostKeys: { [serverId]: moved } }) })
      .where('id', '=', place.hosting)
      .execute();
    // The order counts: the first check notes the fingerprint shown, the second confirms it.
    await check();
    await check(shown);
    const listed = { hostingId: place.hosting, discoveredWebsiteId: id };
    // The server is accepted again, but the home address in the folder is a stranger's. The answer
    // names the existing website, which stays unconnected until the file is restored.
    const found = await person.ask(websiteRequests.create, { org: place.org, body: listed });
    expect(found).toMatchObject({ ok: false, existing: siteId });
    expect((await context()).sites).toMatchObject([{ status: 'not-connected' }]);
    writeFileSync(file, data);
    expect(await person.ask(admToolsRequests.connectWebsite, connect)).toEqual({ ok: true });

    // It is followed to another address, where it answers.
    const { username = '', port = 22 } = access ?? {};
    // Changes the hostname alone; port and login remain those saved.
    const follow = (hostname: string) =>
      person.ask(hostingRequests.checkServer, {
        ...place,
        body: { serverId, server: { hostname, port, username } },
      });
    const savedAddress = async () => (await context()).connection.admHostKeys?.[serverId]?.hostname;
    // An address that does not answer is not saved, so the former one stays in use. One that
    // answers replaces it.
    expect(await follow('nowhere.adm-hosting.example')).toMatchObject({ ok: false });
    expect(await savedAddress()).toBe(access?.hostname);
    expect(await follow('old.adm-hosting.example')).toEqual({ ok: true });
    expect(await savedAddress()).toBe('old.adm-hosting.example');
  },
);

test.skipIf(!hasSshServer)(
  'what a conversation wants changed at ADM Tools waits for a person, and is sent once',
  async () => {
    const { person } = world;
    const { admTools } = providers;
    const { place } = await add('adm-tools');
    const agent = await agentOf(place);
    const mail = {
      domain: 'tidemill.example',
      name: 'news.tidemill.example',
      type: 'TXT',
      value: 'v=spf1 -all',
    };
    // Without a request id the agent makes a new one, so each call is another request. Passing the
    // same id repeats the earlier request.
    const ask = (tool: string, sent: object, requestId?: string) =>
      agent('hosting.provider.request', { tool, arguments: sent }, requestId);
    // Before a token is saved there is no account to ask, and the request is rejected instead of
    // waiting.
    await expect(ask('add_dns_record', mail)).rejects.toThrow('no connected ADM Tools account');
    await person.ask(admToolsRequests.saveToken, {
      ...place,
      body: { token: admTools.giveToken(), isMeant: true },
    });

    // Renames requestId to request, the name the confirm and decline requests expect.
    const requests = async () =>
      (await person.ask(hostingToolRequests.status, place)).requests.map(
        ({ requestId, ...request }) => ({ request: requestId, ...request }),
      );
    const waiting = async () => (await requests()).find(({ state }) => state === 'pending');
    // Decides on the given request, or on the first one still pending, and returns the HTTP
    // status.
    const decide = async (how: 'confirm' | 'decline', request?: string) =>
      (
        await person.send(hostingToolRequests[how], {
          ...place,
          request: request ?? (await waiting())?.request ?? '',
        })
      ).status;
    // The provider keeps the short name: news.tidemill.example is stored as news.
    const named = (name: string) => admTools.records().filter((record) => record.name === name);

    const requestId = randomUUID();
    const first = () => ask('add_dns_record', mail, requestId);
    // Two states are nested here: the agent's operation is running while the request within it is
    // pending, waiting for a person.
    expect(await first()).toMatchObject({ state: 'running', result: { state: 'pending' } });
    expect(await first()).toMatchObject({ result: { state: 'pending' } });
    // An id stands for one request. Using it with another tool is rejected and does not change
    // what the person is about to confirm.
    await expect(ask('delete_dns_record', mail, requestId)).rejects.toThrow('Make a new one');
    // Asking twice with one id has made one request, and until it is confirmed the provider has no
    // such record.
    expect(await requests()).toMatchObject([{ tool: 'add_dns_record', arguments: mail }]);
    expect(named('news')).toEqual([]);
    const shown = (await waiting())?.request;
    // Two confirmations at the same moment and a third one later add one record between them. The
    // late one gets a 409.
    await Promise.all([decide('confirm', shown), decide('confirm', shown)]);
    expect(await decide('confirm', shown)).toBe(409);
    // Repeating the request after the decision reads its outcome and sends nothing again.
    expect(await first()).toMatchObject({ state: 'succeeded', result: { state: 'done' } });
    expect(named('news')).toHaveLength(1);

    const declined = randomUUID();
    await ask('delete_dns_record', mail, declined);
    expect(await decide('decline')).toBe(200);
    expect(await ask('delete_dns_record', mail, declined)).toMatchObject({
      state: 'failed',
      result: { state: 'declined' },
    });
    // Several records match this one, so it is not clear which to delete. The request fails and
    // all four are still there.
    const twice = { ...mail, name: '@', value: 'site-verification=4101' };
    await ask('delete_dns_record', twice);
    expect(await decide('confirm')).toBe(200);
    expect((await requests())[0]).toMatchObject({
      state: 'failed',
      error: expect.stringContaining('Several DNS records'),
    });
    expect(admTools.records().filter(({ value }) => value === twice.value)).toHaveLength(4);

    // The change was sent but its answer was lost, whether as a 502 or a 200. Nobody can tell if
    // it took effect, so the state is unknown instead of failed.
    for (const status of [502, 200] as const) {
      admTools.loseAnswers(status);
      await ask('add_dns_record', { ...mail, name: `lost-${status}` });
      await decide('confirm');
      expect((await requests())[0]).toMatchObject({ state: 'unknown' });
    }
    admTools.loseAnswers();

    // The service has ended in the middle of one, and nobody has come back to the other for days.
    const days = new Date(Date.now() - 3 * 24 * 60 * 60_000);
    for (const past of [{ state: 'running' }, { state: 'pending', created_at: days }] as const) {
      // The request is named after the state it is put into, which is how both are found again
      // below. The update picks it by being pending, so no other request may be waiting at this
      // point.
      await ask('add_dns_record', { ...mail, name: past.state });
      await cloud.database
        .updateTable('provider_requests')
        .set(past)
        .where('state', '=', 'pending')
        .execute();
    }
    const ended = (await requests()).filter(({ arguments: sent }) =>
      ['running', 'pending'].includes(`${sent?.name}`),
    );
    // One of the two reads as expired and the other as unknown. Neither can be confirmed any more,
    // and nothing reached the provider.
    expect(ended.map(({ state }) => state).sort()).toEqual(['expired', 'unknown']);
    for (const { request } of ended) expect(await decide('confirm', request)).toBe(409);
    expect([named('running'), named('pending')]).toEqual([[], []]);

    await ask('create_website_subdomain', { parent: 'tidemill.example', label: 'staging' });
    await decide('confirm');
    const read = (tool: string, sent = {}) =>
      agent('hosting.provider.call', { tool, arguments: sent });
    expect((await read('list_websites')).result).toMatchObject({
      websites: expect.arrayContaining([
        expect.objectContaining({ hostname: 'www.staging.tidemill.example', accountId: '4101' }),
      ]),
    });
    expect((await read('list_dns_records', { domain: 'tidemill.example' })).result).toMatchObject({
      records: expect.arrayContaining([{ ...mail, name: 'news' }]),
    });
    // A tool that changes something is rejected by the call for reading; it has to go through a
    // request a person decides on.
    await expect(read('add_dns_record', mail)).rejects.toThrow('as hosting.provider.tools lists');
  },
);

test.skipIf(!hasSshServer)(
  'a Cloudways application is proved with the key that a person has placed, and its account by a sealed token',
  async () => {
    const { person } = world;
    const { place, context } = await add('cloudways');
    // The run id ties the steps of one authorization together, from opening it to verifying the
    // website.
    const body = { runId: randomUUID() };
    const ofRun = { ...place, body };
    const openRun = async (run: typeof ofRun) => {
      const grant = await person.ask(cloudwaysRequests.open, run);
      // open gives either a public key or word that an earlier authorization can be used again.
      // Sealing needs the key.
      if (!('publicKey' in grant)) throw new Error('There is no authorization to use again.');
      return grant;
    };
    const grant = await openRun(ofRun);
    const token = providers.cloudways.giveToken([
      'GET apps/flexible',
      'GET app/{appId}',
      'GET app/getAppSshPerms',
    ]);
    // Sealed for this run's grant. The run takes one token, so sending the envelope a second time
    // gives a 409.
    const envelope = (await seal(token, grant)) as SealedToken;
    const save = () =>
      person.send(cloudwaysRequests.saveToken, { ...place, body: { ...body, envelope } });
    expect(await save()).toMatchObject({ status: 200 });
    expect(await save()).toMatchObject({ status: 409 });
    const found = { applications: [{ id: '4005' }, { id: '512' }] };
    const list = (run: typeof ofRun) => person.ask(cloudwaysRequests.applications, run);
    expect(await list(ofRun)).toMatchObject(found);

    // Chrome is still signed in there as somebody connects another account.
    const { place: second } = await add('cloudways');
    // The same token is sealed again for a run of its own, as the second hosting has another
    // grant.
    const run = { ...second, body: { runId: randomUUID() } };
    const sealed = (await seal(token, await openRun(run))) as SealedToken;
    const handedOver = { ...run, body: { ...run.body, envelope: sealed } };
    await person.ask(cloudwaysRequests.saveToken, handedOver);
    const question = expect.stringMatching(/account .+, which cloudways has already/);
    // toEqual makes sure that the question comes alone, with no applications beside it. Once a
    // request has said isMeant, the plain one is answered too.
    expect(await list(run)).toEqual({ question });
    const meant = { ...run, body: { ...run.body, isMeant: true } };
    expect(await person.ask(cloudwaysRequests.applications, meant)).toMatchObject(found);
    expect(await list(run)).toMatchObject(found);

    expect(await leadingBeyond()).toContain(place.hosting);
    const select = (applicationId: string) =>
      person.send(cloudwaysRequests.select, { ...place, body: { ...body, applicationId } });
    const readiness = async () => (await person.ask(cloudwaysRequests.sshReadiness, ofRun)).result;
    const verify = () => person.ask(cloudwaysRequests.verifyWebsite, ofRun);
    // 77 is not among the account's applications, so it cannot be selected.
    expect(await select('77')).toMatchObject({ status: 409 });
    await select('512');
    expect(await readiness()).toBe('ssh-disabled');
    await select('4005');
    expect(await readiness()).toBe('ready');
    // SSH being ready is not enough: the website counts as proved once its key lets the cloud in.
    expect(await verify()).toMatchObject({ reason: 'website-key-required' });

    const hostname = 'studio.cloudways-server.example';
    // Does the person's part and places the key for the login fernfox, after which the same check
    // succeeds.
    await providers.placeKey(person, place, { hostname, username: 'fernfox', port: 22 });
    expect(await verify()).toEqual({ verified: true });
    expect((await context()).sites).toMatchObject([{ name: 'Fern & Fox', status: 'verified' }]);
    // The key proves the application it was placed for. Selecting another one asks for a key
    // again.
    await select('512');
    expect(await verify()).toMatchObject({ reason: 'website-key-required' });

    // A cancelled run takes no selection, but the account's authorization outlives it: a new run
    // opens with reuse and needs no token.
    await person.ask(cloudwaysRequests.cancel, ofRun);
    expect(await select('4005')).toMatchObject({ status: 409 });
    const again = { ...place, body: { runId: randomUUID() } };
    expect(await person.ask(cloudwaysRequests.open, again)).toMatchObject({ reuse: true });
    await expectNowhere(token);
    // Once the provider refuses the token, asking for applications gives a 409 and the account no
    // longer counts as authorized.
    providers.cloudways.withdrawTokens();
    expect(await person.send(cloudwaysRequests.applications, again)).toMatchObject({ status: 409 });
    expect(await person.ask(cloudwaysRequests.status, place)).toMatchObject({
      accountAuthorized: false,
    });
  },
);

/** An agent of a General conversation, as the app carries out what it asks for. */
async function agentOf({ org, hosting }: { org: string; hosting: string }) {
  const { person } = world;
  // siteId null makes it a General conversation, tied to no website.
  const body = { title: 'Websites', siteId: null };
  const { id: chat } = await person.ask(chatRequests.create, { org, body });
  const asked = {
    role: 'user',
    content: 'Connect it',
    provider: null,
    status: 'complete',
  } as const;
  // The id of this message goes along with every operation as its incident.
  const { id: incidentId } = await person.ask(chatRequests.saveMessage, {
    org,
    chat,
    body: { id: randomUUID(), ...asked },
  });
  return async (
    operation: string,
    data: Record<string, unknown>,
    requestId = randomUUID() as string,
  ) => {
    // Operations name the hosting as their resource, except site.create, whose data carries the
    // hosting's id.
    const asked = (permitted: string[]) => ({
      org,
      body: {
        requestId,
        operation,
        ...(operation !== 'site.create' && { resourceId: hosting }),
        data,
        sourceChatId: chat,
        incidentId,
        permitted,
      },
    });
    // The person allows whatever the app asks them.
    const permitted: string[] = [];
    // Sends the same request id again with more permissions until no question is left. If the
    // first answer asks for one permission, the second request carries its id and is carried out
    // or asks further.
    for (;;) {
      const answer = await person.send(appOperationRequests.run, asked(permitted));
      const { questions } = answer as { questions?: PermissionQuestion[] };
      // An answer with questions is no failure, whatever its status; without them, anything but
      // 200 is thrown with the cloud's own message.
      if (!questions && answer.status !== 200) throw new Error(answer.error);
      if (!questions) return appOperationRequests.run.answer.parse(answer);
      permitted.push(...questions.map(({ id }) => id));
    }
  };
}

/** What opens an account lies in no table as it is. */
async function expectNowhere(secret: string) {
  const tables = ['hostings', 'provider_tokens', 'hosting_secrets'] as const;
  for (const table of tables) {
    // Whole rows are searched as JSON, so the secret is found in whichever column it stands in
    // plain text.
    const rows = await cloud.database.selectFrom(table).selectAll().execute();
    expect(JSON.stringify(rows)).not.toContain(secret);
  }
}
