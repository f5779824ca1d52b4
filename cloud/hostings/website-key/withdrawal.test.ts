import { randomUUID } from 'node:crypto';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { seedExample } from '../../seed/index.ts';
import { PASSWORD, startTestCloud, type TestCloud } from '../../test-cloud.ts';
import { commandRecord } from '../../website-server/index.ts';
import { keyToWithdraw } from './index.ts';
import { leaveKey, withdrawKeys } from './withdrawal.ts';

let cloud: TestCloud;
beforeAll(async () => {
  cloud = await startTestCloud();
  await seedExample(cloud.database, cloud.signIn, PASSWORD);
});
afterAll(() => cloud?.close());

test('a former website’s key stays for the command that needs it, and goes though the service was restarted or the server refused', async () => {
  const { database, secrets } = cloud;
  const site = await database
    .selectFrom('websites')
    .innerJoin('members', 'members.workspace_id', 'websites.workspace_id')
    .select(['hosting_id as hostingId', 'members.user_id as userId'])
    .executeTakeFirstOrThrow();
  const chat = await database.selectFrom('chats').select('id').executeTakeFirstOrThrow();
  const record = commandRecord({ database, secrets }, () => null);
  const command = randomUUID();
  const reply = { chatId: chat.id, incidentId: randomUUID() };
  await record.begin(command, { ...site, serverId: null, ...reply }, 'wp db import');

  const done: string[] = [];
  let exitCode = 1;
  const service = (untilEnded: () => Promise<void>) => {
    const run = async (_: unknown, { command }: { command: string }) => {
      done.push(command);
      return { exitCode, stdout: '', stderr: '' };
    };
    return { database, secrets, servers: { run, untilEnded } } as never;
  };
  const login = { username: 'bakery', publicKey: 'ssh-ed25519 KEY', privateKey: 'secret' };
  const place = { signIn: { username: 'bakery' }, folder: 'public_html' } as never;
  // This one ends before the command does.
  void leaveKey(
    service(() => new Promise(() => {})),
    { place, login },
    [command],
  );
  const kept = () => database.selectFrom('keys_to_withdraw').select('sealed').execute();
  await expect.poll(kept).toEqual([{ sealed: expect.not.stringContaining('secret') }]);

  const restarted = service(async () => {});
  await withdrawKeys(restarted);
  expect(done).toEqual([]);
  await record.end(command, 0);
  await withdrawKeys(restarted);
  expect(done).toEqual([expect.stringMatching(/remove[\s\S]*ssh-ed25519 KEY/)]);
  // The server has refused, and is left alone for a while.
  exitCode = 0;
  await withdrawKeys(restarted);
  expect([done.length, (await kept()).length]).toEqual([1, 1]);
  const earlier = { created_at: new Date(Date.now() - 2 * 60_000) };
  await database.updateTable('keys_to_withdraw').set(earlier).execute();
  await withdrawKeys(restarted);
  expect([done.length, await kept()]).toEqual([2, []]);
});

test('a key that its server never gives up is named for whoever can remove it, and one that can’t be opened is kept', async () => {
  const { database, secrets } = cloud;
  const login = { username: 'bakery', publicKey: 'ssh-ed25519 KEY', privateKey: 'secret' };
  const signIn = { username: 'bakery', hostname: 'server.example', secret: { password: 'secret' } };
  const place = { signIn, folder: 'public_html', address: 'https://bakery.example' };
  const last = { commands: [], refusals: 13, created_at: new Date(0) };
  const closed = Buffer.alloc(40).toString('base64');
  await database
    .insertInto('keys_to_withdraw')
    .values([
      { ...last, sealed: secrets.seal(JSON.stringify({ place, login })) },
      { ...last, sealed: closed },
    ])
    .execute();
  const run = async () => ({ exitCode: 1, stdout: '', stderr: 'No space left' });
  const log = vi.spyOn(console, 'error').mockReturnValue();
  await withdrawKeys({ database, secrets, servers: { run } } as never);
  const lines = log.mock.calls.map((said) => said.join(' '));
  log.mockRestore();
  expect(lines).toEqual([
    expect.stringMatching(
      /bakery\.example.*server\.example.*bakery.*ssh-ed25519 KEY.*No space left/,
    ),
  ]);
  expect(lines.join()).not.toContain('secret');
  const kept = await database.selectFrom('keys_to_withdraw').select('sealed').execute();
  expect(kept).toEqual([{ sealed: closed }]);
});

test('a key on a server that lets nobody in is named by its website’s address, also once that was removed', async () => {
  const { database, secrets } = cloud;
  const site = await database
    .selectFrom('websites')
    .select(['id', 'url'])
    .where('name', '=', 'Orchard Lane')
    .executeTakeFirstOrThrow();
  const login = { username: 'orchard', public_key: 'ssh-ed25519 KEY' };
  await database
    .insertInto('website_keys')
    .values({ site_id: site.id, state: 'verified', ...login, sealed: secrets.seal('secret') })
    .execute();
  await database
    .updateTable('websites')
    .set({ verification: '{}' })
    .where('id', '=', site.id)
    .execute();
  const withdraw = await keyToWithdraw({ database, secrets } as never, site.id);
  await database.deleteFrom('websites').where('id', '=', site.id).execute();
  const log = vi.spyOn(console, 'error').mockReturnValue();
  withdraw();
  const lines = log.mock.calls.map(([line]) => line);
  log.mockRestore();
  expect(lines).toEqual([expect.stringContaining(site.url)]);
  expect(lines[0]).toContain('ssh-ed25519 KEY');
});
