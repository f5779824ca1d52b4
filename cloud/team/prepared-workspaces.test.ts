import { randomUUID } from 'node:crypto';
import { setTimeout } from 'node:timers/promises';
import { afterAll, beforeAll, expect, test } from 'vitest';
import {
  actionRequests,
  chatRequests,
  documentRequests,
  type InputOf,
  invitationRequests,
  preparedWorkspaceRequests,
  teamRequests,
  websiteAccessRequests,
  workspaceRequests,
} from '../../shared/cloud/index.ts';
import { SUPPORT_ADDRESS } from '../../shared/product.ts';
import { transaction } from '../database/index.ts';
import { anyReply, type Person, startTestCloud, type TestCloud } from '../test-cloud.ts';
import { endCaseWithoutSupport } from './prepared-workspaces.ts';

let cloud: TestCloud;
let support: Person;
let client: Person;
beforeAll(async () => {
  cloud = await startTestCloud();
  [support, client] = [
    await cloud.person(SUPPORT_ADDRESS),
    await cloud.person('ann@bakery.example'),
  ];
});
afterAll(() => cloud.close());

const { prepare, correctOwner, inviteOwner, supportCase, verifyPreparation } =
  preparedWorkspaceRequests;
const draft = { operationId: randomUUID(), name: 'Bakery', ownerEmail: ' Ann@Bakery.example' };
const tokenIn = (mail: number) => /#invite=(\w+)/.exec(cloud.mails.at(mail)?.text ?? '')?.[1] ?? '';
const workspacesOf = async (person: Person) =>
  (await person.ask(workspaceRequests.list, {})).workspaces.map(({ name }) => name);

test('support prepares a workspace once, its client claims it, and lets support in for a while', async () => {
  // An address alone makes nobody our support.
  await cloud.database.updateTable('users').set({ email_verified: false }).execute();
  expect((await support.send(prepare, { body: draft })).status).toBe(403);
  await cloud.database.updateTable('users').set({ email_verified: true }).execute();
  expect((await client.send(prepare, { body: draft })).status).toBe(403);

  const [one, other] = await Promise.all([1, 2].map(() => support.ask(prepare, { body: draft })));
  expect(one).toEqual(other);
  const org = one?.workspaceId ?? '';
  const stateFor = async (person: Person) => {
    const { role, client_onboarding } = await person.ask(workspaceRequests.snapshot, { org });
    return { role, ...client_onboarding };
  };
  expect(await stateFor(support)).toMatchObject({
    role: 'support',
    unclaimed: true,
    reviewed: false,
    invited: false,
    ownerEmail: 'ann@bakery.example',
  });

  expect((await support.send(inviteOwner, { org, body: {} })).error).toMatch(/^Verify the client/);
  const bare = { org, body: { siteId: randomUUID() } } as InputOf<typeof verifyPreparation>;
  expect(await support.send(verifyPreparation, bare)).toMatchObject({
    status: 400,
    error: 'Verify this preparation in the desktop app.',
  });
  const proof = {
    siteId: randomUUID(),
    jobId: randomUUID(),
    sourceRevision: 'clone:1',
    databaseSha256: '0'.repeat(64),
    capturedAt: new Date().toISOString(),
  };
  expect((await support.send(verifyPreparation, { org, body: proof })).status).toBe(409);
  await cloud.database
    .updateTable('prepared_workspaces')
    .set({ reviewed_at: new Date() })
    .execute();
  expect(await support.ask(inviteOwner, { org, body: {} })).toEqual({ delivery: 'sent', url: '' });
  expect((await stateFor(support)).invited).toBe(true);
  // The address was mistyped; whoever has the other one claims nothing by what was sent there.
  const former = tokenIn(-1);
  const correct = (ownerEmail: string) => support.ask(correctOwner, { org, body: { ownerEmail } });
  await correct('anna@bakery.example');
  expect(await stateFor(support)).toMatchObject({
    invited: false,
    ownerEmail: 'anna@bakery.example',
  });
  expect((await client.send(invitationRequests.claim, { body: { token: former } })).status).toBe(
    404,
  );
  await correct('Ann@bakery.example');
  await support.ask(inviteOwner, { org, body: {} });

  const hosting = await cloud.database
    .insertInto('hostings')
    .values({ workspace_id: org, name: 'Server', provider: 'manual' })
    .returning('id')
    .executeTakeFirstOrThrow();
  const site = await cloud.database
    .insertInto('websites')
    .values({ workspace_id: org, hosting_id: hosting.id, name: 'Shop', url: 'https://a.example' })
    .returning('id')
    .executeTakeFirstOrThrow();
  const place = { org, site: site.id };
  const body = { path: 'shop.md', title: 'Shop', content: 'It sells bread.' };
  await support.ask(documentRequests.save, { ...place, body });
  const task = await cloud.database
    .insertInto('tasks')
    .values({
      workspace_id: org,
      site_id: site.id,
      title: 'Update',
      origin: 'agent',
      source: '{"kind":"skill"}',
      status: 'queued',
      waiting: true,
      user_id: support.user.id,
    })
    .returning('id')
    .executeTakeFirstOrThrow();

  await client.ask(invitationRequests.claim, { body: { token: tokenIn(-1) } });
  expect(await stateFor(client)).toMatchObject({ role: 'owner', unclaimed: false });
  // What support had ordered before the client took over waits for them.
  const left = await client.ask(actionRequests.read, { org, task: task.id });
  expect(left.task.status).toBe('needs_approval');
  expect(await workspacesOf(support)).not.toContain('Bakery');
  expect((await support.send(workspaceRequests.snapshot, { org })).status).toBe(404);

  await client.ask(supportCase, { org, body: { reason: 'The shop is down' } });
  const told = await cloud.database.selectFrom('support_messages').selectAll().execute();
  expect(told).toMatchObject([{ email: 'ann@bakery.example' }]);
  expect(told[0]?.message).toMatch(/^The shop is down\n\nThe workspace “Bakery” /);
  expect((await stateFor(client)).supportUntil).toBeDefined();
  expect(await workspacesOf(support)).toContain('Bakery');
  // It looks after the websites, and not after who belongs to the workspace.
  const invitation = { email: 'more@bakery.example', role: 'admin' as const };
  expect((await support.send(teamRequests.invite, { org, body: invitation })).status).toBe(403);
  expect((await support.send(supportCase, { org, body: { reason: null } })).status).toBe(403);

  const conversation = { org, body: { title: 'Shop', siteId: site.id } };
  const { id: chat } = await support.ask(chatRequests.create, conversation);
  await support.ask(websiteAccessRequests.open, { org, chat, body: anyReply() });
  expect((await stateFor(client)).activity?.[0]).toMatchObject({
    action: 'support.worked on website',
    target_id: site.id,
  });

  // Removed in the middle of a case, it is let in again by the next one.
  await client.ask(teamRequests.removeMember, { org, user: support.user.id });
  expect((await stateFor(client)).supportUntil).toBeUndefined();
  expect((await support.send(workspaceRequests.snapshot, { org })).status).toBe(404);
  await client.ask(supportCase, { org, body: { reason: 'Still down' } });
  expect((await stateFor(support)).role).toBe('support');

  await client.ask(supportCase, { org, body: { reason: null } });
  expect((await support.send(workspaceRequests.snapshot, { org })).status).toBe(404);
  const { activity } = await stateFor(client);
  expect(activity?.slice(0, 6).map(({ action }) => action)).toEqual([
    'support.closed the case',
    'support.case: Still down',
    'support.worked on website',
    'support.case: The shop is down',
    'support.changed website',
    'support.changed the workspace',
  ]);

  // As a teammate it has the role that it was invited with, and no cases any more.
  await client.ask(supportCase, { org, body: { reason: 'Slow' } });
  const teammate = { email: SUPPORT_ADDRESS, role: 'editor' as const };
  const inviteSupport = () => client.send(teamRequests.invite, { org, body: teammate });
  expect((await inviteSupport()).error).toContain('already belongs');
  await client.ask(supportCase, { org, body: { reason: null } });
  expect((await inviteSupport()).status).toBe(200);
  await support.ask(invitationRequests.accept, { body: { token: tokenIn(-1) } });
  expect((await stateFor(support)).role).toBe('editor');
  expect((await client.send(supportCase, { org, body: { reason: 'Slow' } })).error).toContain(
    'belongs to your team already',
  );
});

test('a workspace whose client is corrected at the same moment belongs to one of the two', async () => {
  const ownerEmail = 'ann@bakery.example';
  for (let round = 0; round < 5; round++) {
    const { workspaceId: org } = await support.ask(prepare, {
      body: { operationId: randomUUID(), name: `Bakery ${round}`, ownerEmail },
    });
    await cloud.database
      .updateTable('prepared_workspaces')
      .set({ reviewed_at: new Date() })
      .execute();
    const correct = (address: string) =>
      support.send(correctOwner, { org, body: { ownerEmail: address } });
    const invitedOthers = () =>
      cloud.database
        .selectFrom('invitations')
        .innerJoin('prepared_workspaces as prepared', (join) =>
          join
            .onRef('prepared.workspace_id', '=', 'invitations.workspace_id')
            .onRef('owner_email', '!=', 'email'),
        )
        .select('email')
        .where('prepared.workspace_id', '=', org)
        .execute();
    await Promise.all([
      support.ask(inviteOwner, { org, body: {} }),
      correct('anna@bakery.example'),
    ]);
    expect(await invitedOthers()).toEqual([]);

    await correct(ownerEmail);
    await support.ask(inviteOwner, { org, body: {} });
    const token = tokenIn(-1);
    const answers = await Promise.all([
      client.send(invitationRequests.claim, { body: { token } }),
      correct('anna@bakery.example'),
    ]);
    expect(answers.filter(({ status }) => status === 200)).toHaveLength(1);
  }
});

test('whoever lets support in while that becomes a teammate reads so, and holds up neither', async () => {
  const { workspaceId: org } = await support.ask(prepare, {
    body: { operationId: randomUUID(), name: 'Bakery', ownerEmail: client.user.email },
  });
  await cloud.database.updateTable('prepared_workspaces').set({ claimed_at: new Date() }).execute();
  await cloud.database
    .insertInto('members')
    .values({ workspace_id: org, user_id: client.user.id, role: 'owner' })
    .execute();
  let begin = () => {};
  const letIn = new Promise<void>((begun) => {
    begin = begun;
  }).then(() => client.send(supportCase, { org, body: { reason: 'Slow' } }));
  await transaction(cloud.database, async (open) => {
    await open
      .updateTable('members')
      .set({ role: 'editor' })
      .where('user_id', '=', support.user.id)
      .execute();
    begin();
    await setTimeout(200);
    await endCaseWithoutSupport(open, org);
  });
  expect((await letIn).error).toContain('belongs to your team already');
});
