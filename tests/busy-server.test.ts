import { once } from 'node:events';
import { existsSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { type AddressInfo, connect, createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { ServerConnections } from '../cloud/website-server/connections.ts';
import { identityOf } from '../cloud/website-server/identity.ts';
import { Reach } from '../cloud/website-server/reach.ts';
import { runShort } from '../cloud/website-server/short-command.ts';
import { hasSshServer, startSshServer } from '../stand-ins/website-server/ssh-server.ts';

describe.skipIf(!hasSshServer)('a server', () => {
  let server: Awaited<ReturnType<typeof startSshServer>>;
  beforeAll(async () => {
    const folder = mkdtempSync(join(tmpdir(), 'ssh-'));
    server = await startSshServer({ folder, home: join(folder, 'home'), programs: '/usr/bin' });
  });
  afterAll(() => server?.close());

  test.each([
    { drops: 3, outcome: { exitCode: 0 } },
    { drops: 9, outcome: { isUnanswered: true, isRefused: false } },
    { drops: 1, outcome: { isUnanswered: false, isRefused: true }, username: 'nobody' },
  ])('that drops $drops sign-ins has refused none of them', async ({ drops, outcome, ...as }) => {
    let left = drops;
    const busy = createServer((socket) => {
      socket.on('error', () => {});
      if (left-- > 0) return socket.end('Exceeded MaxStartups\r\n');
      const through = connect(server.port, '127.0.0.1').on('error', () => {});
      return socket.pipe(through).pipe(socket);
    }).listen(0, '127.0.0.1');
    await once(busy, 'listening');
    const { port } = busy.address() as AddressInfo;
    const { username, fingerprint, privateKey } = server;
    const signIn = { hostname: '127.0.0.1', port, username, fingerprint, ...as };
    const place = { signIn: { ...signIn, secret: { privateKey } }, folder: '.', php: '' };
    const reach = new Reach(['127.0.0.1']);
    expect(await identityOf(reach, signIn)).toBe(drops < 4 ? fingerprint : undefined);
    left = drops;
    const connections = new ServerConnections(reach, async () => {});
    const ran = runShort(connections, place, { command: 'true' });
    expect(await ran.catch((error) => error)).toMatchObject(outcome);
    connections.close();
    busy.close();
  });

  test('that greets without end holds no connection once a command was ended', async () => {
    const { home, port, username, fingerprint, privateKey } = server;
    writeFileSync(join(home, '.bashrc'), 'echo $$ >>~/greeting; exec yes');
    const signIn = { hostname: '127.0.0.1', port, username, fingerprint, secret: { privateKey } };
    const connections = new ServerConnections(new Reach(['127.0.0.1']), async () => {});
    const place = { signIn, folder: '.', php: '' };
    const ran = await runShort(connections, place, { command: 'true', limit: 1000 });
    expect(ran.exitCode).toBe(null);
    /** Of the command itself, and of the one that was to end it. */
    const greeting = () =>
      readFileSync(join(home, 'greeting'), 'utf8')
        .trim()
        .split('\n')
        .map((shell) => existsSync(`/proc/${shell}`));
    await expect.poll(greeting, { timeout: 40_000 }).toEqual([false, false]);
    connections.close();
  }, 60_000);
});
