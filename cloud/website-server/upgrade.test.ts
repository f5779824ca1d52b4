import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import type { IncomingMessage } from 'node:http';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import { sshChannelPath } from '../../shared/cloud/index.ts';
import { startTestCloud, type TestCloud } from '../test-cloud.ts';

// Services are started in them, which takes a busy machine its time.
vi.setConfig({ testTimeout: 180_000 });

let cloud: TestCloud;
beforeAll(async () => {
  cloud = await startTestCloud();
});
afterAll(() => cloud.close());

const connect = (cookie: string) => {
  const path = sshChannelPath({ org: randomUUID(), run: randomUUID(), channel: randomUUID() });
  const socket = new WebSocket(cloud.origin.replace('http', 'ws') + path, { headers: { cookie } });
  return socket.on('error', () => {});
};

test.each([
  ['no session', () => ''],
  ['a made-up one', () => 'trellane.session_token=abc.def'],
  ['one that was signed out', signedOut],
])('whoever has %s gets no connection that the others could need', async (_, cookie) => {
  const socket = connect(await cookie());
  const [, answer] = (await once(socket, 'unexpected-response')) as [unknown, IncomingMessage];
  expect(answer.statusCode).toBe(401);
  answer.resume();
  await once(answer.socket, 'close');
});

async function signedOut() {
  const { cookie, user } = await cloud.person('former@example.com');
  await cloud.database.deleteFrom('users').where('id', '=', user.id).execute();
  return cookie;
}

test('a connection over which nothing is said ends soon', async () => {
  const { cookie } = await cloud.person('silent@example.com');
  const socket = connect(cookie);
  await once(socket, 'open');
  await once(socket, 'close');
});
