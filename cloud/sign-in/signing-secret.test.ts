import { createHmac } from 'node:crypto';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { sql } from 'kysely';
import { afterEach, expect, test, vi } from 'vitest';
import { accountRequests } from '../../shared/cloud/index.ts';
import { secretsWithKeyIn } from '../base/secrets.ts';
import { startTestCloud, type TestCloud } from '../test-cloud.ts';
import { signingSecret } from './signing-secret.ts';

// Services are started in them, which takes a busy machine its time.
vi.setConfig({ testTimeout: 180_000 });

let cloud: TestCloud;
afterEach(() => cloud.close());

const newKey = () => secretsWithKeyIn(join(mkdtempSync(join(tmpdir(), 'keys-')), 'key'));

/** Who somebody is that has read the whole database, and signs the newest session with every text of the settings. */
async function whoeverReads({ database, caller }: TestCloud) {
  const { rows } = await sql<{ token: string }>`
    select token from sessions order by created_at desc limit 1`.execute(database);
  const token = rows[0]?.token ?? '';
  const settings = await database.selectFrom('service_settings').select('value').execute();
  const users = settings.map(async ({ value }) => {
    const signature = createHmac('sha256', value).update(token).digest('base64');
    const cookie = `trellane.session_token=${encodeURIComponent(`${token}.${signature}`)}`;
    return (await caller(cookie).ask(accountRequests.me, {})).user?.email;
  });
  return (await Promise.all(users)).filter(Boolean);
}

test('a copy of the database opens nothing', async () => {
  cloud = await startTestCloud();
  await cloud.person('owner@example.com');
  expect(await whoeverReads(cloud)).toEqual([]);
});

test('whoever starts without the server key signs nobody out for good', async () => {
  cloud = await startTestCloud();
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  const { database, secrets } = cloud;
  const first = await signingSecret(database, secrets);
  const wrong = newKey();
  const meanwhile = await Promise.all([
    signingSecret(database, wrong),
    signingSecret(database, wrong),
  ]);
  expect(new Set([first, ...meanwhile]).size).toBe(2);
  expect(log).toHaveBeenCalledWith(expect.stringContaining('TRELLANE_SERVER_KEY'));
  log.mockRestore();
  expect(await signingSecret(database, secrets)).toBe(first);
});

test('no link for a new password lies in the database', async () => {
  cloud = await startTestCloud();
  const { user } = await cloud.person('forgetful@example.com');
  const link = await cloud.signIn.newPasswordLink(user.email);
  const { rows } = await sql<{ identifier: string }>`
    select identifier from verifications`.execute(cloud.database);
  expect(rows).toHaveLength(1);
  expect(link).not.toContain(rows[0]?.identifier.replace(/^.*:/, ''));
});
