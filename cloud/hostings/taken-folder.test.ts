import { execFileSync } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { mkdirSync, mkdtempSync, realpathSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { seedExample } from '../seed/index.ts';
import { PASSWORD, startTestCloud, type TestCloud } from '../test-cloud.ts';
import { takenBy, websitesIn } from './taken-folder.ts';

let cloud: TestCloud;
const root = realpathSync(mkdtempSync(join(tmpdir(), 'server-')));
const programs = join(root, 'programs');

// Two hostings of the workspace lead to one server, the third one to another. Nobody has confirmed yet that the first
// one's server has a new identity.
beforeAll(async () => {
  cloud = await startTestCloud();
  await seedExample(cloud.database, cloud.signIn, PASSWORD);
  const { database } = cloud;
  for (const [hosting, ssh] of [
    ['Studio server', { pendingFingerprint: 'SHA256:one' }],
    ['Orchard VPS', { fingerprint: 'SHA256:one' }],
    ['Client SiteGround', { fingerprint: 'SHA256:two' }],
  ] as const) {
    const connection = JSON.stringify({ ssh });
    await database
      .updateTable('hostings')
      .set({ connection })
      .where('name', '=', hosting)
      .execute();
  }
  for (const [name, folder] of [
    ['Harbor Bakery', 'bakery/current'],
    ['Pinewood Dental', 'shop'],
  ] as const) {
    const verification = JSON.stringify({ sitePath: join(root, folder) });
    await database.updateTable('websites').set({ verification }).where('name', '=', name).execute();
  }
  for (const folder of ['bakery/release/wp-content', 'shop', 'orchard'])
    mkdirSync(join(root, folder), { recursive: true });
  symlinkSync('release', join(root, 'bakery/current'));
  writeFileSync(join(root, 'bakery/release/wp-load.php'), '');
  // As a wp-cli.yml may say.
  writeFileSync(join(root, 'orchard/path'), join(root, 'bakery/current/'));
  mkdirSync(programs);
  writeFileSync(
    join(programs, 'wp'),
    `#!/bin/sh
[ ! -e path ] || exec cat path
while [ ! -e wp-load.php ]; do [ "$PWD" != / ] && cd .. || exit 1; done; pwd`,
    { mode: 0o755 },
  );
});
afterAll(() => cloud.close());

test.each([
  ['as it is saved', '/bakery/current', 'Harbor Bakery'],
  ['with a doubled slash', '//bakery/current', 'Harbor Bakery'],
  ['behind its link', '/bakery/release', 'Harbor Bakery'],
  ['by way of another one', '/shop/../bakery/current', 'Harbor Bakery'],
  ['by a folder of its WordPress', '//bakery/current/wp-content', 'Harbor Bakery'],
  ['by a folder whose settings lead WP-CLI there', '/orchard', 'Harbor Bakery'],
  ['of the same name on another server', '/shop', undefined],
  ['that is gone, by its name', '/bakery//gone', 'Orchard Lane'],
])('a website’s folder is known %s, for all hostings that lead to it', async (_, path, name) => {
  const { workspace_id: workspaceId, id } = await cloud.database
    .selectFrom('websites')
    .select(['workspace_id', 'id'])
    .where('name', '=', 'Harbor Bakery')
    .executeTakeFirstOrThrow();
  const gone = JSON.stringify({ sitePath: join(root, 'bakery/gone') });
  await cloud.database
    .updateTable('websites')
    .set({ verification: gone })
    .where('name', '=', 'Orchard Lane')
    .execute();
  const servers = {
    run: async (_: unknown, { command }: { command: string }) => ({
      exitCode: 0,
      stdout: execFileSync('sh', ['-c', command], {
        env: { PATH: `${programs}:/usr/bin:/bin` },
        encoding: 'utf8',
      }),
      stderr: '',
    }),
  };
  const services = { database: cloud.database, servers } as never;
  const signIn = { fingerprint: 'SHA256:one' } as never;
  const found = await websitesIn(services, signIn, { workspaceId, sitePath: root + path });
  expect(found.map((site) => site.name)).toEqual(name ? [name] : []);
  // It may stay in its own.
  if (name === 'Harbor Bakery') expect(takenBy(found, id)).toBeUndefined();
  // Who reads why another one can't move there may not know this one.
  if (name) expect(takenBy(found, randomUUID())).not.toContain(name);
});
