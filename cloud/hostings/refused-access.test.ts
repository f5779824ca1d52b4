import { sql } from 'kysely';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { migrate } from '../database/index.ts';
import { seedExample } from '../seed/index.ts';
import { PASSWORD, startTestCloud, type TestCloud } from '../test-cloud.ts';

let cloud: TestCloud;
beforeAll(async () => {
  cloud = await startTestCloud();
  await seedExample(cloud.database, cloud.signIn, PASSWORD);
});
afterAll(() => cloud?.close());

test('an access that was refused before that was noted is tried again, too', async () => {
  const { database } = cloud;
  const server = { hostname: 'host.example', port: 22, publicKey: 'ssh-ed25519 A' };
  const hand = { ...server, username: 'studio', method: 'trellane-key' as const };
  const fingerprint = 'SHA256:known';
  const connections = {
    'Studio server': {
      ssh: { ...hand, fingerprint },
      godaddy: { servers: { refused: { ...server, fingerprint }, 'never verified': server } },
    },
    'Orchard VPS': { ssh: { ...hand, pendingFingerprint: 'SHA256:other' } },
  };
  for (const [name, connection] of Object.entries(connections))
    await database
      .updateTable('hostings')
      .set({ connection: JSON.stringify(connection) })
      .where('name', '=', name)
      .execute();
  const lostAt = new Date('2026-03-01T09:00:00Z');
  await database
    .updateTable('websites')
    .set({ status: 'not-connected', last_check_at: lostAt })
    .execute();
  await sql`delete from kysely_migration where name ~ '-refused-accesses'`.execute(database);
  await migrate(database);

  const hostings = await database.selectFrom('hostings').select(['name', 'connection']).execute();
  const now = Object.fromEntries(hostings.map(({ name, connection }) => [name, connection]));
  const noted = { refusedAt: lostAt.toISOString(), triedAt: lostAt.toISOString() };
  const { ssh, godaddy } = connections['Studio server'];
  expect(now['Studio server']).toEqual({
    ssh: { ...ssh, ...noted },
    godaddy: { servers: { ...godaddy.servers, refused: { ...godaddy.servers.refused, ...noted } } },
  });
  expect(now['Orchard VPS']).toEqual(connections['Orchard VPS']);
});
