/*
 * Follows a website from the agency that prepared it to its new workspace, and checks that work on
 * it waits until the member's own GitHub account may write to the repository. One cloud and one
 * set of rows serve the whole file, so the order of the tests counts: the first claims the
 * workspace, and the later ones build on that. `share` acts as the repository's administrator on
 * the access page, `handedOver` reads the state a person is shown, and `waitingFor` reads the
 * requests put before them.
 */
import { randomUUID } from 'node:crypto';
import { afterAll, beforeAll, expect, test } from 'vitest';
import {
  accountRequests,
  actionRequests,
  attemptRequests,
  chatRequests,
  handOverRequests,
  replyRequests,
  teamRequests,
  websiteAccessRequests,
  websiteSourceRequests,
  workspaceRequests,
} from '../../shared/cloud/index.ts';
import { anyReply, desktop, type Person, startTestCloud, type TestCloud } from '../test-cloud.ts';

const REPOSITORY = 'agency/shop';
const UNVERIFIED = /^Connect your own GitHub account and verify access/;

let cloud: TestCloud;
let agency: Person & { key: string };
let support: Person;
let owner: Person;
let member: Person & { key: string };
const [org, hosting, site] = [randomUUID(), randomUUID(), randomUUID()];
const place = { org, site };

beforeAll(async () => {
  cloud = await startTestCloud();
  const { database } = cloud;
  agency = await withGitHub('agency');
  owner = await cloud.person('owner@example.com');
  support = await cloud.person('support@example.com');
  member = await withGitHub('Mia');
  await database.insertInto('workspaces').values({ id: org, name: 'Shop & Co' }).execute();
  // Without `claimed_at` the workspace is prepared but not handed over. The first test sets it.
  await database
    .insertInto('prepared_workspaces')
    .values({ workspace_id: org, operation_id: randomUUID(), owner_email: 'owner@example.com' })
    .execute();
  const people = { owner, editor: member, support };
  for (const [role, { user }] of Object.entries(people))
    await database
      .insertInto('members')
      .values({ workspace_id: org, user_id: user.id, role: role as keyof typeof people })
      .execute();
  await database
    .insertInto('hostings')
    .values({ id: hosting, workspace_id: org, name: 'Server', provider: 'manual' })
    .execute();
  await database
    .insertInto('websites')
    .values({
      id: site,
      workspace_id: org,
      hosting_id: hosting,
      name: 'Shop',
      url: 'https://shop.example',
      status: 'verified',
    })
    .execute();
  // The editor reaches the website through this grant.
  await database
    .insertInto('resource_grants')
    .values({ workspace_id: org, user_id: member.user.id, site_id: site, access: 'operate' })
    .execute();
  await database.insertInto('github_repositories').values(named(REPOSITORY)).execute();
  await database
    .insertInto('website_repositories')
    .values({ site_id: site, ...named(REPOSITORY), branch: 'main' })
    .execute();
});
afterAll(() => cloud.close());

const named = (repository: string) => {
  const [owner = '', name = ''] = repository.split('/');
  return { owner, name };
};

/** An account with a key of its own, as the page behind “Connect” gives it. */
async function withGitHub(login: string) {
  const person = await cloud.person(`${login.toLowerCase()}@example.com`);
  const { url } = await person.ask(accountRequests.connectGitHub, {});
  // The form has to send back the `state` of the connection just begun, so it is taken from the
  // URL.
  const state = new URL(url).searchParams.get('state') ?? '';
  const answer = await fetch(url, { method: 'POST', body: new URLSearchParams({ login, state }) });
  // The key is read from the HTML of the answer, where it stands as 40 hexadecimal digits in a
  // `code` element.
  const [, key = ''] = /<code>([0-9a-f]{40})<\/code>/.exec(await answer.text()) ?? [];
  return { ...person, key };
}

const handedOver = async (person: Person) =>
  (await person.ask(workspaceRequests.snapshot, { org })).handoff_sites;
const waitingFor = async (person: Person) =>
  (await person.ask(handOverRequests.waiting, {})).requests;

async function share(page: string, access: string, who = agency) {
  // The user name is `agency` whoever calls, so the member's key makes a wrong pair, which the
  // page answers with 401.
  const key = Buffer.from(`agency:${who.key}`).toString('base64');
  const { status } = await fetch(page, {
    method: 'POST',
    headers: { authorization: `Basic ${key}` },
    body: new URLSearchParams({
      login: 'mia',
      ...(/@/.test(access) ? { email: access } : { access }),
    }),
  });
  return status;
}

test('nobody has work done on a handed-over website before their account may write to its code', async () => {
  const { id: chat } = await member.ask(chatRequests.create, {
    org,
    body: { title: 'Shop', siteId: site },
  });
  const reply = () => member.send(replyRequests.admit, { org, chat });
  // Before the workspace is claimed no proof is asked for: the reply is admitted, and no website
  // is listed as handed over.
  expect((await reply()).status).toBe(200);
  expect(await handedOver(member)).toEqual([]);

  // From here on the website counts as handed over, and the request that was just admitted is
  // refused.
  await cloud.database.updateTable('prepared_workspaces').set({ claimed_at: new Date() }).execute();
  const entry = { siteId: site, connectionReady: true, repository: REPOSITORY };
  expect(await handedOver(member)).toEqual([{ ...entry, state: 'open' }]);

  // Stays queued through the refusals below. The claim at the end must bring this very task, which
  // shows that it was held back and not lost.
  const { id: task } = await cloud.database
    .insertInto('tasks')
    .values({
      workspace_id: org,
      site_id: site,
      title: 'Mend the menu',
      status: 'queued',
      origin: 'human',
      source: JSON.stringify({ kind: 'conversation' }),
      waiting: true,
      user_id: member.user.id,
      queued_at: new Date(),
    })
    .returning('id')
    .executeTakeFirstOrThrow();
  const claimed = async () =>
    (
      await member.ask(attemptRequests.claim, {
        org,
        body: desktop({ deviceName: 'Mac' }),
      })
    ).task;
  const incidentId = randomUUID();
  const words = { role: 'user', content: 'The menu?', provider: null, status: 'complete' } as const;
  await member.ask(chatRequests.saveMessage, { org, chat, body: { id: incidentId, ...words } });
  // Four ways to have work begun, tried one after another. `send` returns a refusal instead of
  // throwing, so the later ways are tried too.
  const everyWay = async () => [
    await reply(),
    await member.send(websiteAccessRequests.open, { org, chat, body: anyReply() }),
    await member.send(websiteAccessRequests.generalAccess, {
      ...place,
      body: { sourceChatId: chat, incidentId, requestId: randomUUID() },
    }),
    await member.send(actionRequests.decide, { org, task, body: { action: 'retry', revision: 1 } }),
  ];
  for (const refused of await everyWay())
    expect(refused).toMatchObject({ status: 403, error: expect.stringMatching(UNVERIFIED) });
  // A claim is not refused as the others are: the device simply gets no task.
  expect(await claimed()).toBeNull();

  // Without any access, with reading alone, and with writing.
  const verify = () => member.send(handOverRequests.verify, place);
  expect(await verify()).toMatchObject({ status: 403 });
  await member.ask(handOverRequests.request, place);
  expect(await handedOver(member)).toEqual([{ ...entry, state: 'requested' }]);
  const [request, ...others] = await waitingFor(agency);
  expect(others).toEqual([]);
  expect(request).toMatchObject({
    login: 'Mia',
    repository: REPOSITORY,
    website: 'Shop',
    workspace: 'Shop & Co',
    steward: 'agency',
  });
  // The repository's owner, `agency`, has an account here, so the request goes there and not to
  // the owner of the workspace. The last test has the opposite case.
  expect(await waitingFor(owner)).toEqual([]);
  const page = request?.accessPage ?? '';
  expect(await share(page, 'write', member)).toBe(401);
  expect(await share(page, 'read')).toBe(200);
  // The name may be anybody's, until the repository's owner has confirmed whose it is.
  for (const email of ['somebody@example.com', 'mia@example.com']) {
    // Verifies what the step before has left: first a shared login that nobody has confirmed, then
    // one confirmed for another address. Mia's own address is posted at the end of the second
    // pass, so its effect shows after the loop.
    expect((await verify()).error).toMatch(/cannot access/);
    expect(await share(page, email)).toBe(200);
  }
  // The login is now confirmed as hers, but its level is still `read`, hence a different error.
  expect((await verify()).error).toBe('Ask the repository administrator for write access.');
  expect((await reply()).error).toMatch(UNVERIFIED);

  expect(await share(page, 'write')).toBe(200);
  expect((await verify()).status).toBe(200);
  expect(await waitingFor(agency)).toEqual([]);
  expect(await handedOver(member)).toEqual([{ ...entry, state: 'verified' }]);
  expect((await reply()).status).toBe(200);
  expect((await claimed())?.id).toBe(task);
  // The owner has connected no GitHub account, so the member's proof does not serve for them.
  expect((await owner.send(handOverRequests.verify, place)).error).toMatch(/GitHub/);

  // What was seen counts for that repository and for as long as it is so.
  expect(await share(page, 'none')).toBe(200);
  // Verifying again after the access is gone takes the proof back, and the reply that was admitted
  // a moment ago is refused.
  expect((await verify()).status).toBe(403);
  expect((await reply()).error).toMatch(UNVERIFIED);
});

test('support is led through nothing, and whoever chooses a repository has shown their access', async () => {
  // Support has connected no GitHub account either, yet gets the terminal within this minute and
  // is not shown the website as one to verify.
  await cloud.database
    .updateTable('prepared_workspaces')
    .set({ support_until: new Date(Date.now() + 60_000) })
    .execute();
  expect(await handedOver(support)).toEqual([]);
  expect((await support.send(websiteAccessRequests.terminalAccess, place)).status).toBe(200);

  await cloud.database
    .insertInto('github_repositories')
    .values({ owner: 'mia', name: 'own' })
    .execute();
  // `replaces` names the repository bound until now. The new one belongs to the login that the
  // member has connected, so the state is `verified` without a call to `verify`.
  const body = { repository: 'mia/own', replaces: 'agency/shop' };
  await member.ask(websiteSourceRequests.bind, { ...place, body });
  expect(await handedOver(member)).toMatchObject([{ repository: 'mia/own', state: 'verified' }]);
});

test('owner and admins learn whom to ask where nobody here has the administrator’s account', async () => {
  const repository = { owner: 'elsewhere', name: 'shop' };
  // Unlike `agency`, this login is entered without a person who has connected it, so nobody here
  // can settle the request as its administrator.
  await cloud.database.insertInto('github_accounts').values({ login: 'elsewhere' }).execute();
  await cloud.database.insertInto('github_repositories').values(repository).execute();
  await cloud.database.updateTable('website_repositories').set(repository).execute();
  await member.ask(handOverRequests.request, place);
  // The owner is told instead, with `steward` naming the account to ask. The editor who made the
  // request is not shown it.
  expect(await waitingFor(owner)).toMatchObject([{ login: 'Mia', steward: 'elsewhere' }]);
  expect(await waitingFor(member)).toEqual([]);
  // The request goes with the membership of the person who made it.
  await owner.ask(teamRequests.removeMember, { org, user: member.user.id });
  expect(await waitingFor(owner)).toEqual([]);
});
