import { spawn } from 'node:child_process';
import { mkdtempSync } from 'node:fs';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { buffer, text } from 'node:stream/consumers';
import { afterEach, expect, test } from 'vitest';
import { type WebSocket, WebSocketServer } from 'ws';
import { type FromSshServer, readToSshServer, type ToSshServer } from '../../shared/cloud/index.ts';
import { type SshRelayOptions, startNativeSsh } from './index.ts';

const ends: (() => void)[] = [];
afterEach(() => {
  for (const end of ends.splice(0)) end();
});

interface Visit {
  channel: string;
  cookie: string | undefined;
  send(message: FromSshServer): void;
  socket: WebSocket;
}

/** A cloud that answers every message of a channel as the test says, and a relay that reaches it. */
async function relayTo(
  answer: (message: ToSshServer, visit: Visit) => void,
  options: Partial<SshRelayOptions> = {},
) {
  const cloud = new WebSocketServer({ port: 0, host: '127.0.0.1' });
  cloud.on('connection', (socket, { url = '', headers }) => {
    const send = (message: FromSshServer) => socket.send(JSON.stringify(message));
    const visit = { channel: url.split('/').at(-1) ?? '', cookie: headers.cookie, send, socket };
    socket.on('message', (data) => {
      const message = readToSshServer(String(data));
      if (message) answer(message, visit);
    });
  });
  ends.push(() => cloud.close());
  await new Promise((resolve) => cloud.once('listening', resolve));

  const cwd = mkdtempSync(join(tmpdir(), 'site-'));
  const activity: string[] = [];
  const owner = new AbortController();
  const relay = await startNativeSsh({
    cwd,
    runId: '11111111-1111-4111-8111-111111111111',
    orgId: '22222222-2222-4222-8222-222222222222',
    origin: `http://127.0.0.1:${(cloud.address() as AddressInfo).port}`,
    cookie: () => 'session=robin',
    signal: owner.signal,
    localSsh: { identity: 'agent', temporaryRoot: () => '/tmp' },
    onActivity: (_id, state) => activity.push(state),
    ...options,
  });
  ends.push(relay.close);
  return { ...relay, cwd, activity, owner, ssh: (...args: string[]) => ssh(relay.config, args) };
}

function ssh(config: string, args: string[]) {
  const child = spawn('ssh', ['-F', config, 'trellane-site', ...args]);
  ends.push(() => child.kill('SIGKILL'));
  const ended = new Promise<number | null>((resolve) => child.on('exit', resolve));
  return {
    child,
    async result() {
      const [output, errors, code] = await Promise.all([
        buffer(child.stdout),
        text(child.stderr),
        ended,
      ]);
      return { output, errors, code };
    },
  };
}

test('carries a command to the cloud, and its output and exit status back', async () => {
  const relay = await relayTo((message, { send }) => {
    if (message.type !== 'open') return;
    send({ type: 'started' });
    send({ type: 'stdout', data: Buffer.from('hello').toString('base64'), sequence: 0 });
    send({ type: 'exit', state: 'complete', code: 3 });
  });
  expect(await relay.ssh('echo hello').result()).toEqual({
    output: Buffer.from('hello'),
    errors: '',
    code: 3,
  });
});
