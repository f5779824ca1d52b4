import { once } from 'node:events';
import { type AddressInfo, createServer } from 'node:net';
import { expect, test } from 'vitest';
import { ServerConnections } from './connections.ts';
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
