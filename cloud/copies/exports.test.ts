import { randomUUID } from 'node:crypto';
import { mkdirSync, mkdtempSync, readdirSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type CopyLink, copyRequests, workspaceRequests } from '../../shared/cloud/index.ts';
import { startTestCloud, type TestCloud } from '../test-cloud.ts';
import type { ServerPlace } from '../website-server/index.ts';
import { noteLinks } from './accepted-links.ts';
import { WebsiteExports } from './index.ts';
import { copySourceOf, isBoundTo } from './source.ts';

let cloud: TestCloud;
beforeAll(async () => {
  cloud = await startTestCloud();
});
afterAll(() => cloud.close());

async function makeWebsite(email: string) {
  const { database } = cloud;
  const person = await cloud.person(email);
  const { id: workspace_id } = await person.ask(workspaceRequests.create, {
    body: { name: 'Studio' },
  });
  const hosting = await database
    .insertInto('hostings')
    .values({ workspace_id, name: 'Host', provider: 'manual' })
    .returning('id')
    .executeTakeFirstOrThrow();
  const site = await database
    .insertInto('websites')
    .values({ workspace_id, hosting_id: hosting.id, name: 'Bakery', url: 'https://bakery.example' })
    .returning(['id', 'workspace_id', 'hosting_id'])
    .executeTakeFirstOrThrow();
  return { person, site };
}

test('a link that no backup can follow is accepted once, and forgotten with the link', async () => {
  const { person, site } = await makeWebsite('links@studio.example');
  const place = { org: site.workspace_id, site: site.id };
  const [media, old, inside] = ['media', 'old', 'latest'].map((path) => ({
    path,
    place: `/mnt/${path}`,
    isInside: path === 'latest',
  })) as [CopyLink, CopyLink, CopyLink];
  const known = async () =>
    (await person.ask(copyRequests.links, place)).links.map(({ path, isAccepted }) => [
      path,
      isAccepted,
    ]);
  await noteLinks(cloud.database, site.id, [media, old, inside]);
  expect(await known()).toEqual([
    ['media', false],
    ['old', false],
  ]);
  const body = { links: [{ path: media.path, place: media.place }] };
  await person.ask(copyRequests.acceptLinks, { ...place, body });
  await noteLinks(cloud.database, site.id, [media]);
  expect(await known()).toEqual([['media', true]]);
});

test('an export that another instance begins stays while old ones are removed', async () => {
  const { database } = cloud;
  const { person, site } = await makeWebsite('owner@studio.example');
  const [id, restored] = [randomUUID(), randomUUID()];
  const complete = { site_id: site.id, user_id: person.user.id, binding: '' };
  await database
    .insertInto('website_exports')
    .values([id, restored].map((one) => ({ id: one, ...complete, state: 'complete' as const })))
    .execute();

  const folder = mkdtempSync(join(tmpdir(), 'exports-'));
  // They are removed in the order of their names.
  for (const name of [id, 'left behind']) mkdirSync(join(folder, name));
  const exports = new WebsiteExports({
    database,
    folder,
    others: () => undefined,
    servers: {
      onAccessChange() {},
      async placeFor() {
        mkdirSync(join(folder, 'begun'));
        return 'This access has ended.';
      },
      runLong: () => Promise.reject(new Error('Nothing runs here.')),
    },
  });
  exports.tidy();
  await expect.poll(() => readdirSync(folder)).toEqual(['begun']);
  // The next request for what was not restored with the service has it made anew.
  const state = database.selectFrom('website_exports').select('state').where('id', '=', restored);
  expect(await state.executeTakeFirst()).toEqual({ state: 'interrupted' });
});

test('choosing a workflow marks a website as live, which leaves its backups the website’s', async () => {
  const { database } = cloud;
  const { site } = await makeWebsite('marks@studio.example');
  const place = { folder: '/srv', signIn: { username: 'bakery', fingerprint: 'SHA256:a' } };
  const source = () => copySourceOf(database, site.id, place as ServerPlace);
  const before = await source();
  const server = await database
    .insertInto('hosting_servers')
    .values({ hosting_id: site.hosting_id, name: 'Server', status: 'verified' })
    .returning('id')
    .executeTakeFirstOrThrow();
  const placed = { site_id: site.id, server_id: server.id };
  await database
    .insertInto('site_environments')
    .values({ ...placed, environment: 'production' })
    .execute();
  expect(isBoundTo(await source(), before.binding)).toBe(true);
  expect((await source()).otherwise).toEqual({
    binding: before.binding,
    environment: 'unclassified',
  });
  await database
    .updateTable('site_environments')
    .set({ environment: 'staging' })
    .where('site_id', '=', site.id)
    .execute();
  expect(isBoundTo(await source(), before.binding)).toBe(false);
});
