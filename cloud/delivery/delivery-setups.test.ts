import { randomUUID } from 'node:crypto';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import {
  actionRequests,
  chatRequests,
  type Delivery,
  type DeliverySetup,
  deliverySetupRequests,
  documentRequests,
  problemReportRequests,
  replyRequests,
  type SetupAssessment,
  teamRequests,
  websiteAccessRequests,
} from '../../shared/cloud/index.ts';
import { EXAMPLE_ACCOUNT, seedExample } from '../seed/index.ts';
import {
  anyReply,
  type Caller,
  PASSWORD,
  type Person,
  signInCookie,
  startTestCloud,
  type TestCloud,
} from '../test-cloud.ts';
import { linkStaging, stagingOf } from './index.ts';

let cloud: TestCloud;
let owner: Caller;
let colleague: Person;
let place: { org: string; site: string };
const deviceId = randomUUID();
/** As a person may well type it. */
const direct: Delivery = {
  mode: 'production',
  stagingSiteId: null,
  instructions: '  Never on Fridays.\r\n\n',
};

beforeAll(async () => {
  cloud = await startTestCloud();
  await seedExample(cloud.database, cloud.signIn, PASSWORD);
  owner = cloud.caller(await signInCookie(cloud.origin, EXAMPLE_ACCOUNT));
  colleague = await cloud.person('colleague@example.com');
  const { id, workspace_id } = await cloud.database
    .selectFrom('websites')
    .select(['id', 'workspace_id'])
    .where('name', '=', 'Harbor Bakery')
    .executeTakeFirstOrThrow();
  place = { org: workspace_id, site: id };
  await cloud.database
    .insertInto('members')
    .values({ workspace_id, user_id: colleague.user.id, role: 'admin' })
    .execute();
});
afterAll(() => cloud.close());
beforeEach(async () => {
  await cloud.database.deleteFrom('workflow_setups').execute();
});

const setting = async () =>
  (
    await owner.ask(actionRequests.list, { org: place.org, query: { siteId: place.site } })
  ).settings.find(({ site_id }) => site_id === place.site);
const start = async (target = direct, operationId = randomUUID()) => {
  const revision = (await setting())?.revision ?? 0;
  return { operationId, deviceId, revision, target };
};

/** A setup in its conversation, as its agent works on it. */
async function prepared(target = direct, person: Caller = owner) {
  const body = await start(target);
  let { setup } = await person.ask(deliverySetupRequests.start, { ...place, body });
  const { id: chatId } = await person.ask(chatRequests.create, {
    org: place.org,
    body: { title: 'Set up website workflow', siteId: place.site },
  });
  const asker = { id: setup.id, deviceId, chatId };
  await person.ask(deliverySetupRequests.change, {
    ...place,
    body: { action: 'attach', ...asker },
  });
  const sender = () => ({ ...asker, revision: setup.revision });
  const take = (answer: { setup: DeliverySetup }) => {
    setup = answer.setup;
    return setup;
  };
  return {
    asker,
    sender,
    take,
    assess: async (outcome: SetupAssessment['outcome']) =>
      take(
        await person.ask(deliverySetupRequests.recordAssessment, {
          ...place,
          body: {
            ...sender(),
            previousAssessmentId: setup.assessment?.id ?? null,
            assessment: {
              skillVersion: '2.4.0',
              outcome,
              criteria: [
                {
                  id: 'source',
                  status: 'pass',
                  observedAt: new Date().toISOString(),
                  observation: 'The branch holds the live theme.',
                },
              ],
            },
          },
        }),
      ),
    activate: () =>
      person.send(deliverySetupRequests.activate, {
        ...place,
        body: { ...sender(), assessmentId: setup.assessment?.id ?? randomUUID() },
      }),
    context: () =>
      person.ask(deliverySetupRequests.context, { ...place, query: { deviceId, chatId } }),
  };
}

test('of two people who change the route at once, one goes on and the other reads why', async () => {
  const staging = { ...direct, mode: 'staging' as const };
  const [mine, theirs] = [await start(), await start(staging)];
  const answers = await Promise.all([
    owner.send(deliverySetupRequests.start, { ...place, body: mine }),
    colleague.send(deliverySetupRequests.start, { ...place, body: theirs }),
  ]);
  expect(answers.map(({ status }) => status).sort()).toEqual([200, 409]);
  expect(answers.find(({ status }) => status === 409)?.error).toContain('being prepared');
});

test('a computer that is gone for good does not hold up its website’s next route', async () => {
  const { setup } = await owner.ask(deliverySetupRequests.start, { ...place, body: await start() });
  const seen = async () => {
    const query = { deviceId: randomUUID() };
    return (await colleague.ask(deliverySetupRequests.read, { ...place, query })).setup?.state;
  };
  const [lately, longAgo] = [1, 30].map((days) => new Date(Date.now() - days * 86_400_000));
  await cloud.database.updateTable('workflow_setups').set({ created_at: longAgo }).execute();
  const { user_id } = await cloud.database
    .selectFrom('workflow_setups')
    .select('user_id')
    .where('id', '=', setup.id)
    .executeTakeFirstOrThrow();
  const computer = { workspace_id: place.org, user_id, device_id: deviceId, name: 'Studio' };
  await cloud.database
    .insertInto('runner_devices')
    .values({ ...computer, seen_at: lately })
    .execute();
  expect(await seen()).toBe('preparing');
  await cloud.database
    .updateTable('runner_devices')
    .set({ seen_at: longAgo })
    .where('device_id', '=', deviceId)
    .execute();
  expect(await seen()).toBe('canceled');
});

test('a start that is repeated answers the same setup, which nobody else can go on with', async () => {
  const body = await start();
  const begin = () => owner.ask(deliverySetupRequests.start, { ...place, body });
  const [{ setup }, again] = await Promise.all([begin(), begin()]);
  expect(again).toEqual({ setup });
  expect(setup).toMatchObject({ id: body.operationId, owned: true, target: direct });
  const cancel = { action: 'cancel', id: setup.id, deviceId, revision: 1 } as const;
  const other = await colleague.send(deliverySetupRequests.change, { ...place, body: cancel });
  expect(other.status).toBe(403);
  const seen = await colleague.ask(deliverySetupRequests.read, { ...place, query: { deviceId } });
  expect(seen.setup?.owned).toBe(false);
});

test('a person goes on with their setup from another computer, unless it is answered on the first one', async () => {
  const { asker, sender } = await prepared();
  const here = { id: asker.id, deviceId: randomUUID(), revision: sender().revision };
  const change = (action: 'takeOver' | 'cancel', body = here, person: Caller = owner) =>
    person.send(deliverySetupRequests.change, { ...place, body: { action, ...body } });
  const seen = await owner.ask(deliverySetupRequests.read, {
    ...place,
    query: { deviceId: here.deviceId },
  });
  expect(seen.setup).toMatchObject({ owned: false, elsewhere: true });
  expect(await change('takeOver', here, colleague)).toMatchObject({ status: 403 });

  const chat = { org: place.org, chat: asker.chatId };
  const run = await owner.ask(websiteAccessRequests.open, { ...chat, body: anyReply() });
  for (const action of ['takeOver', 'cancel'] as const)
    expect((await change(action)).error).toContain('still at work');
  await owner.ask(websiteAccessRequests.end, { org: place.org, run: run.id });
  expect(await change('takeOver')).toMatchObject({ setup: { owned: true, state: 'attention' } });
  // The first one may come back, and is in the same place as the second was.
  const attach = { action: 'attach', ...asker } as const;
  const late = await owner.send(deliverySetupRequests.change, { ...place, body: attach });
  expect(late.status).toBe(403);
  const back = { ...here, deviceId, revision: here.revision + 1 };
  expect(await change('cancel', back)).toMatchObject({ setup: { state: 'canceled' } });
});

test('two computers with one copied profile have one agent at work on a setup', async () => {
  const { asker } = await prepared();
  const app = (formerStartId?: string) => {
    const start = { startId: randomUUID(), ...(formerStartId && { formerStartId }) };
    const change = (change: object) =>
      owner.send(deliverySetupRequests.change, {
        ...place,
        body: { ...asker, ...start, ...change } as never,
      });
    const read = async () =>
      (await owner.ask(deliverySetupRequests.read, { ...place, query: { deviceId, ...start } }))
        .setup as DeliverySetup;
    return {
      ...start,
      read,
      attach: async () => (await change({ action: 'attach' })).status,
      async takeOver() {
        const { revision } = await read();
        const body = { action: 'takeOver', revision, chatId: undefined };
        return (await change(body)).error;
      },
      async answer() {
        const chat = { org: place.org, chat: asker.chatId };
        const { startId } = start;
        const { id: run } = await owner.ask(websiteAccessRequests.open, {
          ...chat,
          body: { ...anyReply(), startId },
        });
        return () => owner.ask(websiteAccessRequests.end, { org: place.org, run });
      },
      /** What its agent does. */
      async write() {
        const { revision, assessment: before } = await read();
        const observedAt = new Date().toISOString();
        const assessment = {
          skillVersion: '2.4.0',
          outcome: 'needs_user' as const,
          criteria: [{ id: 'source', status: 'pass' as const, observedAt, observation: 'There.' }],
        };
        const previousAssessmentId = before?.id ?? null;
        const body = { ...asker, ...start, revision, previousAssessmentId, assessment };
        return (await owner.send(deliverySetupRequests.recordAssessment, { ...place, body }))
          .status;
      },
    };
  };
  const [here, twin] = [app(), app()];
  expect(await here.attach()).toBe(200);
  const end = await here.answer();
  expect(await here.read()).toMatchObject({ owned: true });
  expect(await twin.read()).toMatchObject({ owned: false, elsewhere: true });
  expect([await twin.attach(), await twin.write(), await here.write()]).toEqual([403, 403, 200]);
  expect(await twin.takeOver()).toContain('still at work');
  await end();
  expect(await twin.read()).toMatchObject({ owned: true });

  // Both are asked to go on at the same moment.
  expect([await here.attach(), await twin.attach()]).toEqual([200, 200]);
  const replies = await Promise.all([here.answer(), twin.answer()]);
  expect([await here.write(), await twin.write()]).toEqual([403, 200]);

  // After a crash the app goes on with what its former start has left.
  const next = app(twin.startId);
  expect([await next.attach(), await next.write()]).toEqual([200, 200]);
  for (const end of replies) await end();
});

test('an id that was used before begins no other setup, and tells its own person how that has ended', async () => {
  const body = await start();
  const begin = (person = owner) => person.send(deliverySetupRequests.start, { ...place, body });
  await begin();
  const used = { status: 409, error: expect.stringContaining('Make a new one') };
  expect(await begin(colleague)).toMatchObject(used);
  const cancel = { action: 'cancel', id: body.operationId, deviceId, revision: 1 } as const;
  await owner.ask(deliverySetupRequests.change, { ...place, body: cancel });
  expect(await begin()).toMatchObject({ setup: { id: body.operationId, state: 'canceled' } });
});

test('a website of which nobody has said what it is becomes a live one with its first setup', async () => {
  const { database } = cloud;
  const environment = async () => {
    const known = database.selectFrom('site_environments').select('environment');
    return (await known.where('site_id', '=', place.site).executeTakeFirst())?.environment;
  };
  for (const [before, after] of [
    ['unclassified', 'production'],
    ['staging', 'staging'],
  ] as const) {
    await database.deleteFrom('workflow_setups').execute();
    const places = database.updateTable('site_environments').where('site_id', '=', place.site);
    await places.set({ environment: before }).execute();
    await owner.ask(deliverySetupRequests.start, { ...place, body: await start() });
    expect(await environment()).toBe(after);
    await places.set({ environment: 'production' }).execute();
  }
});

test('a setup makes way for others when its person leaves the workspace', async () => {
  const { org } = place;
  const leaving = await cloud.person('leaving@example.com');
  await cloud.database
    .insertInto('members')
    .values({ workspace_id: org, user_id: leaving.user.id, role: 'admin' })
    .execute();
  await leaving.ask(deliverySetupRequests.start, { ...place, body: await start() });
  const body = await start();
  expect(await owner.send(deliverySetupRequests.start, { ...place, body })).toMatchObject({
    status: 409,
  });
  await owner.ask(teamRequests.removeMember, { org, user: leaving.user.id });
  const { setup } = await owner.ask(deliverySetupRequests.start, { ...place, body });
  expect(setup).toMatchObject({ owned: true, state: 'preparing' });
});

test('a route counts once its agent found it ready, with the documents that were prepared for it', async () => {
  const { sender, take, assess, activate, context, asker } = await prepared();
  const { documents, contextSignature } = (await context()) as unknown as {
    documents: { path: string; content: string }[];
    contextSignature: string;
  };
  expect(documents.length).toBeGreaterThanOrEqual(8);
  const drafts = documents.map(({ path }) => ({ path, content: `# ${path} by hand` }));
  const save = { ...place, body: { ...sender(), contextSignature, documents: drafts } };
  take(await owner.ask(deliverySetupRequests.saveDocuments, save));
  expect((await owner.send(deliverySetupRequests.saveDocuments, save)).status).toBe(409);
  const published = async () => {
    const all = await owner.ask(documentRequests.list, place);
    return all.filter(({ content }) => content.endsWith('by hand')).length;
  };
  expect(await published()).toBe(0);

  await assess('needs_user');
  expect(await activate()).toMatchObject({ status: 409, error: expect.stringContaining('ready') });
  await assess('ready');
  const before = (await setting())?.delivery_revision ?? 0;
  expect((await activate()).status).toBe(200);
  expect(await setting()).toMatchObject({ delivery: direct, delivery_revision: before + 1 });
  expect(await published()).toBe(drafts.length);
  const { workflowSetup } = await owner.ask(replyRequests.admit, {
    org: place.org,
    chat: asker.chatId,
  });
  expect(workflowSetup).toEqual({ id: asker.id, state: 'active' });
});

test('a staging website stays with the live one that took it first', async () => {
  const { database } = cloud;
  const { hosting_id } = await database
    .selectFrom('websites')
    .select('hosting_id')
    .where('id', '=', place.site)
    .executeTakeFirstOrThrow();
  const added = await database
    .insertInto('websites')
    .values(
      ['shop', 'blog', 'staging'].map((name) => ({
        workspace_id: place.org,
        hosting_id,
        name,
        url: `https://${name}.example`,
      })),
    )
    .returning('id')
    .execute();
  const [shop = '', blog = '', staging = ''] = added.map(({ id }) => id);
  await linkStaging(database, shop, staging);
  await expect(linkStaging(database, blog, staging)).rejects.toThrow(/belongs to another website/);
  expect(await stagingOf(database, shop)).toMatchObject({ id: staging });
});

test('what was assessed counts no more once the setup has changed', async () => {
  const { sender, take, assess, activate, context } = await prepared();
  await assess('ready');
  const { documents } = (await context()) as unknown as {
    documents: { path: string; content: string }[];
  };
  take(
    await owner.ask(deliverySetupRequests.saveDocuments, {
      ...place,
      body: { ...sender(), documents },
    }),
  );
  expect(await activate()).toMatchObject({ status: 409, error: expect.stringContaining('again') });
});

test('a setup waits for other conversations’ replies, and not for its own or an open terminal', async () => {
  const { context, asker } = await prepared();
  const isWaiting = async () => (await context()).waitingForResponses;
  await owner.ask(websiteAccessRequests.open, {
    org: place.org,
    chat: asker.chatId,
    body: anyReply(),
  });
  await owner.ask(websiteAccessRequests.terminalAccess, place);
  expect(await isWaiting()).toBe(false);
  const { id: chat } = await colleague.ask(chatRequests.create, {
    org: place.org,
    body: { title: 'Menu', siteId: place.site },
  });
  const run = await colleague.ask(websiteAccessRequests.open, {
    org: place.org,
    chat,
    body: anyReply(),
  });
  expect(await isWaiting()).toBe(true);
  await colleague.ask(websiteAccessRequests.end, { org: place.org, run: run.id });
  expect(await isWaiting()).toBe(false);
});

test('the route in force is named again when a change to another one is canceled', async () => {
  const { assess, activate, asker } = await prepared();
  await assess('ready');
  await activate();
  const body = await start({ ...direct, mode: 'staging' });
  const { setup } = await owner.ask(deliverySetupRequests.start, { ...place, body });
  const cancel = { action: 'cancel', id: setup.id, deviceId, revision: 1 } as const;
  const canceled = await owner.ask(deliverySetupRequests.change, { ...place, body: cancel });
  expect(canceled.setup.state).toBe('canceled');
  const now = await owner.ask(deliverySetupRequests.read, { ...place, query: { deviceId } });
  expect(now.setup).toMatchObject({ id: asker.id, state: 'active' });
});

test('two people on one computer each keep their local route, until there is another one', async () => {
  const local = { ...direct, mode: 'local-production' as const };
  const seenBy = async (person: Caller) => {
    const { setup } = await person.ask(deliverySetupRequests.read, {
      ...place,
      query: { deviceId },
    });
    const runtime = await person.ask(deliverySetupRequests.activeRuntime, {
      ...place,
      query: { deviceId },
    });
    expect(runtime).toEqual({ setup });
    return [setup?.id, setup?.owned];
  };
  const own = [];
  for (const person of [owner, colleague, owner]) {
    const { assess, activate, asker } = await prepared({ ...local, instructions: '' }, person);
    await assess('ready');
    expect(await activate()).toMatchObject({ status: 200 });
    own.push(asker.id);
  }
  expect(await seenBy(owner)).toEqual([own[2], true]);
  expect(await seenBy(colleague)).toEqual([own[1], true]);

  const { assess, activate, asker } = await prepared();
  await assess('ready');
  await activate();
  expect(await seenBy(colleague)).toEqual([asker.id, false]);
});

test('a website on this computer may run until another route is in force or its person has to go', async () => {
  const { assess, activate, asker } = await prepared({ ...direct, mode: 'local-production' });
  const runtime = async () =>
    (await owner.send(deliverySetupRequests.runtime, { ...place, query: asker })).status;
  const active = () =>
    owner.ask(deliverySetupRequests.activeRuntime, { ...place, query: { deviceId } });
  expect([await runtime(), await active()]).toEqual([200, { setup: null, pendingLocal: true }]);
  await assess('ready');
  await activate();
  const inForce = await active();
  expect(inForce).toEqual({ setup: expect.objectContaining({ id: asker.id, owned: true }) });

  const next = await prepared({ ...direct, mode: 'local-first' });
  expect(await active()).toEqual({ ...inForce, pendingLocal: true });
  expect(await runtime()).toBe(200);

  const become = (role: 'owner' | 'reviewer') =>
    cloud.database
      .updateTable('members')
      .set({ role })
      .where('workspace_id', '=', place.org)
      .where('user_id', '!=', colleague.user.id)
      .execute();
  await become('reviewer');
  expect(await runtime()).toBe(404);
  await become('owner');

  await owner.ask(deliverySetupRequests.change, {
    ...place,
    body: { action: 'cancel', id: next.asker.id, deviceId, revision: 1 },
  });
  const other = await prepared();
  await other.assess('ready');
  const remove = async () =>
    (await owner.send(chatRequests.remove, { org: place.org, chat: asker.chatId })).status;
  expect(await remove()).toBe(409);
  await other.activate();
  expect([await runtime(), await remove()]).toEqual([404, 200]);
});

test('a repository out of reach is put right in the conversation, and reported only on request', async () => {
  const { chatId: chat } = (await prepared()).asker;
  const report = async (content: string, operation: 'website' | 'hosting' = 'website') => {
    const message = { role: 'user', content, provider: null, status: 'complete' } as const;
    const { id: incidentId } = await owner.ask(chatRequests.saveMessage, {
      org: place.org,
      chat,
      body: { id: randomUUID(), ...message },
    });
    const { status, code } = await owner.send(problemReportRequests.prepare, {
      chat,
      body: {
        incidentId,
        details: {
          operation,
          failure: 'access-denied',
          recovery: ['checked-current-state'],
        },
      },
    });
    return [status, code];
  };
  expect(await report('Go on')).toEqual([409, 'publishing_repository_recovery']);
  expect(await report('Go on', 'hosting')).toEqual([200, undefined]);
  expect(await report('/report it, please')).toEqual([200, undefined]);
});

test('only a route that begins on a computer asks for a repository', async () => {
  await cloud.database.deleteFrom('website_repositories').execute();
  const look = async (mode: Delivery['mode']) => {
    const { sender } = await prepared({ ...direct, mode });
    return owner.send(deliverySetupRequests.preflight, { ...place, body: sender() });
  };
  expect(await look('production')).toMatchObject({ status: 200, source: null });
  await cloud.database.deleteFrom('workflow_setups').execute();
  expect(await look('local-production')).toMatchObject({ code: 'website_repository_required' });
});
