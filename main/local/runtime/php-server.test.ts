import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { type AddressInfo, createServer } from 'node:net';
import { dirname, join } from 'node:path';
import { afterAll, describe, expect, test } from 'vitest';
import { standingAt } from '../../base/files/index.ts';
import { freePort } from '../../copies/contained-php/index.ts';
import { LocalRuntimeAccessLost } from '../app/index.ts';
import { startContainedLocalWordPress } from './php-server.ts';
import { curiousPage, homeWithLocalApp, PAGE } from './test-website.ts';

const { home, runtime, hasServer, sandboxLauncher } = await homeWithLocalApp();
const databaseSocket = join(home, 'db.sock');
const database = createServer((socket) => socket.end()).listen(databaseSocket);
afterAll(() => void database.close());

function start(pages: Record<string, string>, keepAlive = async () => {}) {
  const target = mkdtempSync(join(home, 'site-'));
  for (const [name, text] of Object.entries(pages)) writeFileSync(join(target, name), text);
  const { signal } = new AbortController();
  return startContainedLocalWordPress({
    target,
    runtime,
    databaseSocket,
    sandboxLauncher,
    signal,
    keepAlive,
  }).then((server) => ({ server, target }));
}

/** A web server as the Local app has one, which hands everything to PHP. */
async function withWebServer(socket: string, target: string, work: (url: string) => Promise<void>) {
  const port = await freePort();
  const folder = mkdtempSync(join(home, 'nginx-'));
  mkdirSync(join(folder, 'logs'));
  const settings = join(folder, 'nginx.conf');
  writeFileSync(
    settings,
    `daemon off; master_process off; pid pid; error_log stderr; events {}
     http { access_log off; client_body_temp_path a; proxy_temp_path a; fastcgi_temp_path a; uwsgi_temp_path a; scgi_temp_path a;
       server { listen 127.0.0.1:${port}; location / {
         fastcgi_param DOCUMENT_ROOT ${target}; fastcgi_param SCRIPT_FILENAME ${target}/index.php; fastcgi_param REQUEST_METHOD $request_method; fastcgi_pass unix:${socket}; } } }`,
  );
  const child = spawn('/usr/sbin/nginx', ['-p', folder, '-c', settings], { stdio: 'ignore' });
  try {
    await expect
      .poll(() =>
        fetch(`http://127.0.0.1:${port}`).then(
          () => true,
          () => false,
        ),
      )
      .toBe(true);
    await work(`http://127.0.0.1:${port}/`);
  } finally {
    child.kill();
    await once(child, 'exit');
  }
}

describe.runIf(hasServer)('a website that runs', () => {
  test('shows its pages to the web server, and reaches nothing itself', async () => {
    let calls = 0;
    const listener = createServer((socket) => {
      calls++;
      socket.destroy();
    }).listen(0, '127.0.0.1');
    await once(listener, 'listening');
    const { port } = listener.address() as AddressInfo;
    const { server, target } = await start({
      'index.php': curiousPage(home, port),
      // As a firewall plugin leaves it: for a folder of the live server.
      '.user.ini': "auto_prepend_file = '/home/harbor/public_html/firewall.php'",
    });
    await withWebServer(server.socket, target, async (url) => {
      const answer = await fetch(url);
      expect([answer.status, await answer.text()]).toEqual([
        200,
        expect.stringContaining('Harbor Bakery'),
      ]);
    });
    expect(calls).toBe(0);
    listener.close();

    const folder = dirname(dirname(server.socket));
    expect(server.alive()).toBe(true);
    const stopping = server.stop();
    expect(server.alive()).toBe(false);
    await Promise.all([stopping, server.stop()]);
    expect(await standingAt(folder)).toBe(undefined);
  });

  test('is not started without the right to, and ends when it was withdrawn meanwhile', async () => {
    const lost = new LocalRuntimeAccessLost('Local runtime access was revoked.');
    await expect(start({ 'index.php': PAGE }, () => Promise.reject(lost))).rejects.toBe(lost);
    let asked = 0;
    const late = start({ 'index.php': PAGE }, async () => {
      if (asked++) throw lost;
    });
    await expect(late).rejects.toThrow('could not start or lost access');
  });
});
