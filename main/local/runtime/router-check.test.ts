import { once } from 'node:events';
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, test } from 'vitest';
import { verifyLocalWordPressUrl } from './index.ts';

const PAGE = `<!doctype html>${'bread '.repeat(20)}`;
const LOGIN = `${PAGE}<input name="log"><input name="pwd">`;
const send = (response: ServerResponse, status: number, text: string) =>
  response.writeHead(status, { 'content-type': 'text/html; charset=UTF-8' }).end(text);

async function check(
  url: string,
  answer: (path: string, host: string, response: ServerResponse, count: number) => void,
  guard?: string,
) {
  let count = 0;
  const router = createServer(({ url = '', headers }, response) => {
    response.setHeader('x-trellane-guard', guard ?? headers['x-trellane-probe'] ?? '');
    answer(url, headers.host ?? '', response, ++count);
  }).listen(0, '127.0.0.1');
  await once(router, 'listening');
  const { port } = router.address() as AddressInfo;
  const signal = new AbortController().signal;
  try {
    return await verifyLocalWordPressUrl({ url, port, signal, admit: async () => {} });
  } finally {
    router.close();
  }
}

test('a website is asked for by its name, and the router may still be starting', async () => {
  const checked = await check('http://harbor-bakery.local/', (path, host, response, count) => {
    if (count === 1) return response.destroy();
    if (count < 4) return send(response, count === 2 ? 502 : 503, '');
    if (host !== 'harbor-bakery.local') return send(response, 404, PAGE);
    send(response, 200, path === '/wp-login.php' ? LOGIN : PAGE);
  });
  expect(checked).toMatchObject({ home: true, login: true });
});

test('a page that was kept does not prove that the guard is loaded', async () => {
  const kept = check(
    'http://harbor-bakery.local',
    (_path, _host, response) => send(response, 200, LOGIN),
    'of an earlier request',
  );
  await expect(kept).rejects.toThrow('Let WPMU_PLUGIN_DIR in wp-config.php lead there.');
});

test('a router that knows no such website is believed at once', async () => {
  let asked = 0;
  const checked = check('http://harbor-bakery.local', (_path, _host, response) => {
    asked++;
    send(response, 404, PAGE);
  });
  await expect(checked).rejects.toThrow('did not pass its homepage and login checks');
  expect(asked).toBe(2);
});

test.each([
  'https://harbor-bakery.local/',
  'http://harbor-bakery.local:8080/',
  'http://127.0.0.1/',
  'no',
])('an address that the router can’t have is not asked for: %s', async (url) => {
  const asked = check(url, (_path, _host, response) => response.destroy());
  await expect(asked).rejects.toThrow('needs a supported HTTP router configuration');
});
