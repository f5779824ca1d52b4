import { once } from 'node:events';
import { createServer as createRouter } from 'node:http';
import { type AddressInfo, connect, createServer } from 'node:net';
import { join } from 'node:path';
import { afterAll, describe, expect, test } from 'vitest';
import { isLeft, LocalWordPressRuntimes } from './index.ts';
import { localSite, NGINX, PHP } from './test-local-site.ts';
import { homeWithLocalApp } from './test-website.ts';

const { home, runtime, hasServer, sandboxLauncher } = await homeWithLocalApp();
const socket = join(home, 'db.sock');
const database = createServer((client) => client.end()).listen(socket);
afterAll(() => void database.close());

const LOGIN = `<!doctype html>${'bread '.repeat(20)}<input name="log"><input name="pwd">`;

/** A website in the Local app, whose router shows pages only while PHP answers where the templates lead. */
async function servedSite() {
  const { site, local, request, read } = localSite();
  const router = createRouter(({ headers }, response) => {
    response.setHeader('x-trellane-guard', headers['x-trellane-probe'] ?? '');
    const [, php = ''] = /unix:([^;]+)/.exec(read()[0] ?? '') ?? [];
    const answer = (status: number) =>
      response.writeHead(status, { 'content-type': 'text/html' }).end(LOGIN);
    const client = connect(php, () => {
      answer(broken ? 500 : 200);
      client.destroy();
    }).on('error', () => answer(404));
  }).listen(0, '127.0.0.1');
  let broken = false;
  await once(router, 'listening');
  const runtimes = new LocalWordPressRuntimes({
    sandboxLauncher,
    routerPort: (router.address() as AddressInfo).port,
  });
  const start = (authority: string, keepAlive = async () => {}) =>
    runtimes.start({
      directory: join(site.home, 'runtime'),
      authority,
      site,
      runtime: {
        ...runtime,
        wordpress: '',
        mysql: '',
        mysqlArgs: [`--socket=${socket}`],
        environment: {},
      },
      request,
      signal: new AbortController().signal,
      admit: async () => {},
      keepAlive,
    });
  return {
    start,
    runtimes,
    local,
    read,
    site,
    breakPages() {
      broken = true;
    },
    close: () => router.close(),
  };
}

describe.runIf(hasServer)('a local website', () => {
  test('runs once for whoever started it, and ends for the next', async () => {
    const { start, runtimes, local, read, site, close } = await servedSite();
    expect(await isLeft(site.path)).toBe(false);
    const first = start('one');
    await expect(start('one')).rejects.toThrow('This Local runtime is already starting.');
    expect(runtimes.running('one')).toBe(false);
    expect(await first).toMatchObject({ state: 'running', url: 'http://bread.local/' });
    expect(runtimes.running('one')).toBe(true);

    const routed = read();
    await start('one');
    expect([read(), local.states.length]).toEqual([routed, 2]);
    await start('two');
    expect(read()).not.toEqual(routed);
    expect([runtimes.running('one'), runtimes.running('two')]).toEqual([false, true]);

    expect(await isLeft(site.path)).toBe(false);
    await runtimes.stop();
    expect(runtimes.running('two')).toBe(false);
    expect(await isLeft(site.path)).toBe(true);
    close();
  });

  test('is given back to the Local app when its pages fail or the person signs out', async () => {
    const { start, runtimes, local, read, breakPages, close } = await servedSite();
    const leaving = start('one', async () => {
      if (local.states.length === 2) void runtimes.stop();
    });
    await expect(leaving).rejects.toThrow('Local startup was stopped.');
    expect([...read(), local.status]).toEqual([NGINX, PHP, 'running']);
    breakPages();
    await expect(start('one')).rejects.toThrow('did not pass its homepage and login checks');
    expect([...read(), local.status]).toEqual([NGINX, PHP, 'running']);
    close();
  });
});
