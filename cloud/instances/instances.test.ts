/*
 * Runs two cloud instances in one process on one fresh database, with a small SSH server as the
 * website's host, and speaks to them as desktops, browsers and strangers would. The setup stores
 * the people, hosting and website that the shared pair needs, and the first test adds the project
 * run that later paths name, so the tests count on their order. Those that take a database away
 * start an instance of their own and leave the pair alone.
 */
import { spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { mkdtempSync, writeFileSync } from 'node:fs';
import { type AddressInfo, connect, createServer, type Socket } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { sql } from 'kysely';
import ssh2 from 'ssh2';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import { type FromSshServer, sshChannelPath, teamRequests } from '../../shared/cloud/index.ts';
import { newSshKeyPair } from '../../shared/ssh-key-pair.ts';
import { freshDatabase, type Person, startTestCloud, type TestCloud } from '../test-cloud.ts';
import { fingerprintOf, saveServerSecret } from '../website-server/index.ts';

// The embedded database is open to one instance only.
const { DATABASE_URL } = process.env;
/**
 * Without a database server the tests are skipped and the setup returns at once, which is why the
 * teardown has to cope with nothing having been started.
 */
const onServer = test.skipIf(!DATABASE_URL);

/**
 * The same for the whole file: rows stored by the setup or by one test have to match the paths
 * that desktopAt builds in another.
 */
const [workspace_id, site_id, run] = [randomUUID(), randomUUID(), randomUUID()];
const home = mkdtempSync(join(tmpdir(), 'home-'));
let server: ssh2.Server | undefined;
let instances: TestCloud[] = [];
/**
 * Both are undefined until the setup has run, as the array they are taken from is empty.
 */
let [owner, editor]: Person[] = [];
let dropDatabase: (() => Promise<void>) | undefined;

beforeAll(async () => {
  if (!DATABASE_URL) return;
  const hostKey = newSshKeyPair('example');
  server = await startSshServer(hostKey.private);
  const { place, drop } = await freshDatabase(DATABASE_URL);
  dropDatabase = drop;
  // Both instances get the same database and the same key file, so that either can work with what
  // the other has stored.
  const shared = { database: place, keyFile: join(home, 'key') };
  const first = await startTestCloud(shared);
  instances = [first, await startTestCloud(shared)];
  owner = await first.person('owner@studio.example');
  editor = await first.person('editor@studio.example');
  const { database } = first;
  await database.insertInto('workspaces').values({ id: workspace_id, name: 'Studio' }).execute();
  await database
    .insertInto('members')
    .values([
      { workspace_id, user_id: owner.user.id, role: 'owner' },
      { workspace_id, user_id: editor.user.id, role: 'admin' },
    ])
    .execute();
  // An OpenSSH public key reads "type base64 comment". The second word, decoded, is the key
  // itself, and its fingerprint has to match what the server shows.
  const ssh = {
    hostname: '127.0.0.1',
    port: (server.address() as AddressInfo).port,
    username: 'site',
    method: 'password',
    fingerprint: fingerprintOf(Buffer.from(hostKey.public.split(' ')[1] ?? '', 'base64')),
    verifiedAt: new Date().toISOString(),
  };
  const hosting = await database
    .insertInto('hostings')
    .values({
      workspace_id,
      name: 'Host',
      provider: 'manual',
      status: 'verified',
      connection: JSON.stringify({ ssh }),
    })
    .returning('id')
    .executeTakeFirstOrThrow();
  // The server below accepts every attempt, so the password may be anything.
  await saveServerSecret(first, hosting.id, { password: 'secret' });
  await database
    .insertInto('websites')
    .values({
      id: site_id,
      workspace_id,
      hosting_id: hosting.id,
      name: 'Bakery',
      url: 'https://bakery.example',
      verification: JSON.stringify({ sitePath: home }),
    })
    .execute();
});
// The instances end first, while the database still exists for them to delete their own rows from.
afterAll(async () => {
  await Promise.all(instances.map((cloud) => cloud.close()));
  server?.close();
  await dropDatabase?.();
});

/** A website's server that lets everybody in, and runs what they say. */
async function startSshServer(hostKey: string) {
  const started = new ssh2.Server({ hostKeys: [hostKey] }, (client) => {
    client.on('error', () => {}).on('authentication', (attempt) => attempt.accept());
    client.on('session', (accept) =>
      accept().on('exec', (begin, _refuse, { command }) => {
        const channel = begin();
        // As every real one does, whatever this computer has.
        const child = spawn('sh', ['-c', command], { env: { ...process.env, SHELL: '/bin/sh' } });
        channel.pipe(child.stdin);
        // The channel must outlive the output, or the exit code below could no longer be sent on
        // it.
        child.stdout.pipe(channel, { end: false });
        // "close" comes after the output streams have ended, "exit" might come before. A child
        // killed by a signal has no code and counts as 1.
        child.once('close', (code) => {
          channel.exit(code ?? 1);
          channel.end();
        });
      }),
    );
  });
  await new Promise<void>((resolve) => started.listen(0, '127.0.0.1', resolve));
  return started;
}

/** What a desktop says and hears at one of the instances. */
async function desktopAt(index: 0 | 1, channel: string, command?: string, after?: number) {
  const address = instances[index]?.origin.replace('http', 'ws');
  const path = sshChannelPath({ org: workspace_id, run, channel });
  // Each desktop is the editor's, the person who is removed in a later test.
  const socket = new WebSocket(`${address}${path}`, { headers: { cookie: editor?.cookie } });
  const heard: FromSshServer[] = [];
  // Listens before the connection is open, so that no early message is missed.
  socket.on('message', (message) => heard.push(JSON.parse(String(message))));
  await new Promise((resolve, reject) => socket.once('open', resolve).once('error', reject));
  const request = command ? { kind: 'exec', command } : { kind: 'shell' };
  // An "after" that is undefined or 0 adds no field to the message.
  socket.send(JSON.stringify({ type: 'open', ...request, ...(after && { after }) }));
  const text = () =>
    heard
      .map((message) => ('data' in message ? Buffer.from(message.data, 'base64').toString() : ''))
      .join('');
  return { socket, heard, text };
}

onServer('a desktop finds its command again, whichever instance it comes back to', async () => {
  const user_id = editor?.user.id ?? '';
  // Stays after this test, because the later desktops come with the same run.
  await instances[0]?.database
    .insertInto('project_runs')
    .values({ id: run, workspace_id, site_id, user_id, renewed_at: new Date() })
    .execute();
  const channel = randomUUID();
  // The command prints "one" and then waits for this file, so the test decides when "two" follows:
  // not before the second desktop is connected.
  const go = join(home, 'go');
  const command = `echo one; while [ ! -e '${go}' ]; do sleep 0.1; done; echo two; exit 3`;
  const first = await desktopAt(0, channel, command);
  await expect.poll(first.text).toBe('one\n');
  // As a network does that goes away: without a word.
  first.socket.terminate();
  // The same channel at the instance that does not run it, which has to find the other one's
  // address and hand the connection through.
  const second = await desktopAt(1, channel, command);
  writeFileSync(go, '');
  // The 3 is from the command's own "exit 3", so it has come the whole way from the shell through
  // both instances.
  await expect.poll(() => second.heard.at(-1)).toMatchObject({ type: 'exit', code: 3 });
  // The first line had arrived.
  expect(second.text()).toBe('two\n');
});

onServer(
  'a desktop that comes to both instances at once is sent to where its command runs',
  async () => {
    const channel = randomUUID();
    // Both ask for one new channel at the same moment. If each instance ran the command for
    // itself, two exits would arrive instead of one.
    const both = await Promise.all([
      desktopAt(0, channel, 'sleep 0.5; echo done'),
      desktopAt(1, channel, 'sleep 0.5; echo done'),
    ]);
    // Puts the first desktop's messages before the second's, whatever the order of arrival. The
    // last is therefore the second's, unless that one heard nothing.
    const all = () => both.flatMap(({ heard }) => heard);
    await expect.poll(() => all().filter(({ type }) => type === 'exit')).toHaveLength(1);
    expect(all().at(-1)).toMatchObject({ code: 0 });
  },
);

onServer('where instances reach each other, nobody else gets in', async () => {
  // Either row will do, since both instances listen for their peers.
  const { address } =
    (await instances[0]?.database
      .selectFrom('service_instances')
      .select('address')
      .executeTakeFirst()) ?? {};
  const [host, port] = `${address}`.split(':');
  const socket = connect(Number(port), host);
  const path = sshChannelPath({ org: workspace_id, run, channel: randomUUID() });
  // A proper upgrade with the cookie of a signed-in person, lacking only the proof that an
  // instance adds in handThrough. A session alone must not open this port.
  const headers = [
    'Host: x',
    'Connection: Upgrade',
    'Upgrade: websocket',
    `Cookie: ${editor?.cookie}`,
  ];
  socket.write([`GET ${path} HTTP/1.1`, ...headers, '', ''].join('\r\n'));
  const answer = await new Promise((resolve) => socket.once('data', resolve));
  expect(String(answer)).toContain('403');
  // It must not take the instance along.
  socket.resetAndDestroy();
});

onServer('whoever is removed at one instance has no terminal at the other', async () => {
  const { database } = instances[0] as TestCloud;
  const user_id = editor?.user.id ?? '';
  // The other one may hear nothing for a while, and finds out later.
  for (const isDeaf of [false, true]) {
    // The terminal is at the second instance, while the owner, who signed in at the first, removes
    // the editor there.
    const { heard } = await desktopAt(1, randomUUID());
    await expect.poll(() => heard.at(-1)?.type).toBe('started');
    // Breaks connections that wait for news. An instance that loses its own listens again after a
    // second and then acts as if access had changed, because it may have missed something.
    if (isDeaf)
      await sql`
        select pg_terminate_backend(pid) from pg_stat_activity
        where datname = current_database() and query like 'listen %'`.execute(database);
    await owner?.ask(teamRequests.removeMember, { org: workspace_id, user: user_id });
    await expect.poll(() => heard.at(-1)?.type, { timeout: 30_000 }).toBe('refused');
    // Makes the editor a member again, for the next round and for whatever runs later.
    await database.insertInto('members').values({ workspace_id, user_id, role: 'admin' }).execute();
  }
});

onServer('an instance that has lost its database for some seconds says so', async () => {
  const { place, drop } = await freshDatabase(DATABASE_URL);
  const address = new URL(place.kind === 'server' ? place.address : '');
  const port = Number(address.port || 5432);
  // An address may name a folder in its "host" parameter, where the database has a Unix socket
  // instead of a network port. With /tmp and no port given, the path becomes /tmp/.s.PGSQL.5432.
  // The parameter is then removed, so that the host set below counts.
  const folder = address.searchParams.get('host');
  address.searchParams.delete('host');
  const real = folder
    ? { path: join(folder, `.s.PGSQL.${port}`) }
    : { host: address.hostname, port };
  const sockets = new Set<Socket>();
  let isThere = true;
  // A relay between the instance and its database. The test cuts the way by destroying the open
  // sockets, and while isThere is false new ones are dropped too.
  const way = createServer((socket) => {
    socket.on('error', () => {});
    if (!isThere) return socket.destroy();
    const database = connect(real).on('error', () => {});
    sockets.add(socket);
    socket.pipe(database).pipe(socket);
  });
  await new Promise<void>((resolve) => way.listen(0, '127.0.0.1', resolve));
  address.host = `127.0.0.1:${(way.address() as AddressInfo).port}`;
  // The lost connections are expected here, and their errors would only fill the output.
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  const cloud = await startTestCloud({ database: { kind: 'server', address: address.href } });
  const health = async () => (await fetch(`${cloud.origin}/health`)).status;
  expect(await health()).toBe(200);
  isThere = false;
  for (const socket of sockets) socket.destroy();
  // Takes a while: isCutOff turns true only when the listener has been lost for more than 3
  // seconds. Afterwards the first successful new listener clears it.
  await expect.poll(health).toBe(503);
  isThere = true;
  await expect.poll(health).toBe(200);
  await cloud.close();
  log.mockRestore();
  way.close();
  await drop();
});

onServer('wrong passwords count together', async () => {
  const email = 'owner@studio.example';
  // Guesses alternate between the instances, and each claims another address, so only a count by
  // account that both share can stop them.
  const guess = (index: number) =>
    fetch(`${instances[index % 2]?.origin}/api/auth/sign-in/email`, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json', 'X-Forwarded-For': `10.0.0.${index}` },
      body: JSON.stringify({ email, password: 'wrong password' }),
    }).then(({ status }) => status);
  const answers = await Promise.all(Array.from({ length: 30 }, (_, index) => guess(index)));
  expect(new Set(answers)).toEqual(new Set([403]));
  // Guess 30 goes to the first instance and 31 to the second. Each has seen just 15 before, so a
  // count of its own would not have reached the 30 that went through.
  expect([await guess(30), await guess(31)]).toEqual([429, 429]);
});

onServer('an instance whose database is gone still ends in its own time', async () => {
  const { place, drop } = await freshDatabase(DATABASE_URL);
  const instance = await startTestCloud({ database: place });
  // Drops the database under a running instance. There is nothing to compare afterwards: the test
  // passes when drain and close both come to an end without throwing.
  await drop();
  await instance.drain();
  await instance.close();
});
