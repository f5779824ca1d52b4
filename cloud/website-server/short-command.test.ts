import { once } from 'node:events';
import { type AddressInfo, connect, createServer } from 'node:net';
import { text } from 'node:stream/consumers';
import ssh2 from 'ssh2';
import { expect, test } from 'vitest';
import { ServerConnections } from './connections.ts';
import { runLong } from './long-command.ts';
import { fingerprintOf } from './place.ts';
import { Reach } from './reach.ts';
import { runShort } from './short-command.ts';

test('a server that says nothing holds nobody up for longer than they can wait', async () => {
  const silent = createServer(() => {}).listen(0, '127.0.0.1');
  await once(silent, 'listening');
  const { port } = silent.address() as AddressInfo;
  const connections = new ServerConnections(new Reach(['127.0.0.1']), async () => {});
  const secret = { password: 'a secret' };
  const signIn = { hostname: '127.0.0.1', port, username: 'me', fingerprint: 'SHA256:x', secret };
  const place = { signIn, folder: '.', php: '' };
  const signal = AbortSignal.timeout(200);
  await expect(runShort(connections, place, { command: 'true', signal })).rejects.toThrow(
    'takes too long',
  );
  silent.close();
});

test('a server that never ends a command holds nobody up either', async () => {
  const { private: key, public: shown } = ssh2.utils.generateKeyPairSync('ed25519');
  const server = new ssh2.Server({ hostKeys: [key] }, (client) => {
    client.on('error', () => {});
    client.on('authentication', (asked) => asked.accept());
    client.on('session', (accept) => accept().on('exec', (start) => start().write('begun')));
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  // What is said to it later never arrives.
  const before = createServer((socket) => {
    const there = connect((server.address() as AddressInfo).port, '127.0.0.1');
    there
      .on('error', () => {})
      .pipe(socket)
      .on('error', () => {})
      .pipe(there);
    setTimeout(() => socket.unpipe(), 1000);
  }).listen(0, '127.0.0.1');
  await once(before, 'listening');
  const { port } = before.address() as AddressInfo;
  const connections = new ServerConnections(new Reach(['127.0.0.1']), async () => {});
  const fingerprint = fingerprintOf(Buffer.from(shown.split(' ')[1] ?? '', 'base64'));
  const secret = { password: 'a secret' };
  const signIn = { hostname: '127.0.0.1', port, username: 'me', fingerprint, secret };
  const place = { signIn, folder: '.', php: '' };
  const short = runShort(connections, place, { command: 'true', limit: 1500 });
  const signal = AbortSignal.timeout(1500);
  const { output, ended } = await runLong(connections, place, { command: 'true', signal });
  await text(output);
  expect(await ended).toMatchObject({ exitCode: null });
  expect(await short).toMatchObject({ exitCode: null });
  connections.close();
  server.close();
  before.close();
}, 20_000);
