import { randomUUID } from 'node:crypto';
import { mkdirSync, mkdtempSync, readdirSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { workspaceRequests } from '../../shared/cloud/index.ts';
import { startTestCloud, type TestCloud } from '../test-cloud.ts';
import { WebsiteExports } from './index.ts';

let cloud: TestCloud;
beforeAll(async () => {
  cloud = await startTestCloud();
});
afterAll(() => cloud.close());

test('an export that another instance begins stays while old ones are removed', async () => {
  const { database } = cloud;
  const person = await cloud.person('owner@studio.example');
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
    .returning('id')
    .executeTakeFirstOrThrow();
  const id = randomUUID();
  await database
    .insertInto('website_exports')
    .values({ id, site_id: site.id, user_id: person.user.id, binding: '', state: 'complete' })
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
});
