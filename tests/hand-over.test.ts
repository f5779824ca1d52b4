/*
 * Checks when a prepared workspace may go to its owner, by inviting repeatedly while its hostings
 * and websites change. Support makes the workspace in the setup, and connect() copies a studio
 * website with its hosting and key straight into the database. The test is one sequence over the
 * shared org: rows left by one step decide the next answer, so the steps can't change places. At
 * its end the client claims the invitation and asks which saved accesses lead beyond the
 * workspace.
 */
import { randomUUID } from 'node:crypto';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { type Caller, signInCookie } from '../cloud/test-cloud.ts';
import { saveServerSecret } from '../cloud/website-server/index.ts';
import {
  hostingRequests,
  invitationRequests,
  preparedWorkspaceRequests,
  workspaceRequests,
} from '../shared/cloud/index.ts';
import { SUPPORT_ADDRESS } from '../shared/product.ts';
import {
  hasSshServer,
  type ServedWebsites,
  startServedWebsites,
} from './support/website-server.ts';

const { inviteOwner, prepare, savedAccess } = preparedWorkspaceRequests;

describe.skipIf(!hasSshServer)('a workspace that was prepared on a shared server', () => {
  let served: ServedWebsites;
  let support: Caller;
  let client: Caller;
  let org = '';
  beforeAll(async () => {
    served = await startServedWebsites();
    support = served.cloud.caller(await signInCookie(served.cloud.origin, SUPPORT_ADDRESS));
    client = await served.cloud.person('client@example.com');
    const draft = { operationId: randomUUID(), name: 'Bakery', ownerEmail: 'client@example.com' };
    org = (await support.ask(prepare, { body: draft })).workspaceId;
    // Sets the review date directly in the database, for all prepared workspaces at once, instead
    // of going through a request.
    await served.cloud.database
      .updateTable('prepared_workspaces')
      .set({ reviewed_at: new Date() })
      .execute();
  });
  afterAll(() => served?.close());

  /** A website of the studio, by the access that the studio itself has. */
  async function connect(name: string) {
    const { database, secrets } = served.cloud;
    // The studio's hosting_id is split off, because the copied website must point to the hosting
    // that is inserted below.
    const { hosting_id, ...site } = await database
      .selectFrom('websites')
      .select(['hosting_id', 'name', 'url', 'status', 'verification', 'connection'])
      .where('name', '=', name)
      .executeTakeFirstOrThrow();
    const studios = await database
      .selectFrom('hostings')
      .select(['name', 'provider', 'status', 'connection'])
      .where('id', '=', hosting_id)
      .executeTakeFirstOrThrow();
    const { id } = await database
      .insertInto('hostings')
      .values({
        workspace_id: org,
        ...studios,
        connection: JSON.stringify({
          ...studios.connection,
          customDiscovery: {},
        }),
      })
      .returning('id')
      .executeTakeFirstOrThrow();
    // The private key is kept with the test server, under its hostname. It is saved again under
    // the new hosting's id, without which the copied hosting would have no key of its own.
    const { privateKey = '' } = served.server.servers[studios.connection.ssh?.hostname ?? ''] ?? {};
    await saveServerSecret({ database, secrets }, id, { privateKey });
    await database
      .insertInto('websites')
      .values({
        workspace_id: org,
        hosting_id: id,
        ...site,
        verification: JSON.stringify(site.verification),
        connection: JSON.stringify(site.connection),
      })
      .execute();
    // This is the id of the hosting, not of the website. The test deletes by it and finds it in
    // leadingBeyond.
    return id;
  }
  // Uses send, which hands back status and error, because a refusal is often the expected answer
  // here.
  const invited = () => support.send(inviteOwner, { org, body: {} });

  test('goes to its client only with accesses that open no other website', async () => {
    const shared = await connect('Harbor Bakery');
    // One of its neighbours is the client's, too, by another hosting.
    const beside = await connect('Bakery staging');
    const { status, error } = await invited();
    expect([status, error]).toEqual([409, expect.stringContaining('/northtrail.example/')]);
    // The workspace's own website is no reason for a refusal, so the message must not list it.
    expect(error).not.toMatch(/harborbakery/);
    await served.cloud.database.deleteFrom('hostings').where('id', '=', beside).execute();

    // Even with its website gone, the hosting still holds access to the server. That alone is
    // refused, and the message then names the server.
    await served.cloud.database.deleteFrom('websites').where('hosting_id', '=', shared).execute();
    expect((await invited()).error).toContain('server1.studio.example');
    await support.ask(hostingRequests.remove, { org, hosting: shared });
    await connect('Orchard Lane');
    expect(await invited()).toMatchObject({ status: 200 });

    // What the client could let in later is not handed over either, before or after the invitation.
    const invitations = () =>
      served.cloud.database
        .selectFrom('invitations')
        .select('id')
        .where('workspace_id', '=', org)
        .execute();
    const later = await support.ask(hostingRequests.create, {
      org,
      body: { name: 'Studio server', provider: 'manual' },
    });
    // A hosting without saved access leaves the open invitation standing. Saving an access below
    // withdraws it.
    expect(await invitations()).toHaveLength(1);
    const place = { org, hosting: later.id };
    const server = { hostname: 'server1.studio.example', port: 22, username: 'studio' };
    await support.ask(hostingRequests.saveAccess, {
      ...place,
      body: { server, method: 'trellane-key' },
    });
    expect(await invitations()).toEqual([]);
    expect((await invited()).error).toMatch(/Studio server does not work yet/);
    await support.ask(hostingRequests.remove, place);
    expect(await invited()).toMatchObject({ status: 200 });

    // The token is read from the newest mail, so the last invitation has to be the last mail sent.
    const token = /#invite=(\w+)/.exec(served.cloud.mails.at(-1)?.text ?? '')?.[1] ?? '';
    await client.ask(invitationRequests.claim, { body: { token } });
    expect(await client.ask(savedAccess, { org })).toEqual({ leadingBeyond: [] });
    // As it may have been claimed earlier.
    const former = await connect('Harbor Bakery');
    expect(await client.ask(savedAccess, { org })).toEqual({ leadingBeyond: [former] });
    // It is still there until another one works in its place.
    const next = { server: { ...server, username: 'bakery' }, method: 'trellane-key' as const };
    await client.ask(hostingRequests.saveAccess, { org, hosting: former, body: next });
    expect(await client.ask(savedAccess, { org })).toEqual({ leadingBeyond: [former] });
    // These are the hostings of Orchard Lane and of Harbor Bakery. The access saved last belongs
    // to the latter and adds no third.
    const { hosting } = await client.ask(workspaceRequests.snapshot, { org });
    expect(hosting).toHaveLength(2);
  });
});
