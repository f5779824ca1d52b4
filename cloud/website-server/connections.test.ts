import { once } from 'node:events';
import { type AddressInfo, connect, createServer, type Socket } from 'node:net';
import { setTimeout as pause, setImmediate as turn } from 'node:timers/promises';
import ssh2, { type Algorithms, type ServerChannel } from 'ssh2';
import { expect, test } from 'vitest';
import { ServerConnections } from './connections.ts';
import { inTurns } from './limits.ts';
import { fingerprintOf } from './place.ts';
import { Reach } from './reach.ts';

const MB = 1024 * 1024;

/** A server that burglars have replaced, and the way to it. */
async function ownServer(answer: (channel: ServerChannel) => void, algorithms: Algorithms = {}) {
  const { private: key, public: shown } = ssh2.utils.generateKeyPairSync('ed25519');
  let isLeft = false;
  const server = new ssh2.Server({ hostKeys: [key], algorithms }, (client) => {
    client.on('error', () => {});
    client.on('close', () => {
      isLeft = true;
    });
    client.on('authentication', (asked) => asked.accept());
    client.on('session', (accept) => accept().on('exec', (start) => answer(start())));
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  const connections = new ServerConnections(new Reach(['127.0.0.1']), async () => {});
  const fingerprint = fingerprintOf(Buffer.from(shown.split(' ')[1] ?? '', 'base64'));
  const secret = { password: 'a secret' };
  return {
    run: () =>
      connections.run({ hostname: '127.0.0.1', port, username: 'me', fingerprint, secret }, 'x'),
    isLeft: () => isLeft,
    close() {
      connections.close();
      server.close();
    },
  };
}

test('a server that sends on while nobody reads is left before it fills the memory', async () => {
  let begun: ServerChannel | undefined;
  const server = await ownServer((channel) => {
    begun = channel;
    // It passes by how much it was allowed.
    Object.assign((channel as unknown as { outgoing: object }).outgoing, { window: Infinity });
  });
  await server.run();
  let sent = 0;
  for (; sent < 100 && !server.isLeft(); sent++) {
    // Where exactly nothing more is allowed, the library drops what comes.
    begun?.write(Buffer.alloc(MB - 1));
    await pause(10);
  }
  expect(sent).toBeLessThan(100);
  server.close();
});

test('a server that goes on after the end of its answer ends its own command alone', async () => {
  const server = await ownServer((channel) => {
    const { _protocol: words, _sock: wire } = Object(channel)._client;
    const { id } = Object(channel).outgoing;
    wire.cork();
    words.channelExtData(id, Buffer.from('one'), 1);
    words.channelEOF(id);
    words.channelExtData(id, Buffer.from('more'), 1);
    words.channelData(id, Buffer.from('more'));
    wire.uncork();
    channel.close();
  });
  const channel = await server.run();
  channel.resume();
  channel.stderr.resume();
  await once(channel, 'close');
  server.close();
});

test('a server that packs all it says, of which little could become endless, is not heard', async () => {
  const server = await ownServer((channel) => channel.end(), { compress: ['zlib@openssh.com'] });
  await expect(server.run()).rejects.toThrow('does not answer');
  server.close();
});

test('others get their turn while a server fills the connection, which waits until its answers are read', async () => {
  let there: Socket | undefined;
  const server = createServer((socket) => {
    there = socket.pause();
    socket.write(Buffer.alloc(16 * MB));
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const connection = inTurns(connect((server.address() as AddressInfo).port, '127.0.0.1'));
  let read = 0;
  let most = 0;
  connection.on('data', ({ length }) => {
    if (!read) connection.write(Buffer.alloc(32 * MB));
    read += length;
  });
  const hear = async (end: () => boolean) => {
    while (!end()) {
      const before = read;
      await turn();
      most = Math.max(most, read - before);
    }
  };
  const late = Date.now() + 500;
  await hear(() => Date.now() > late);
  expect(read).toBeLessThan(MB);
  there?.resume();
  await hear(() => read === 16 * MB);
  expect(most).toBeLessThan(MB / 2);
  connection.destroy();
  server.close();
});
