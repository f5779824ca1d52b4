import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { connect } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { desktop, startTestCloud, type TestCloud } from '../test-cloud.ts';
import type { Fault } from './faults.ts';

let cloud: TestCloud;
let fault: Fault | undefined;
let updateFolder: string;
beforeAll(async () => {
  const webFolder = mkdtempSync(join(tmpdir(), 'web-'));
  mkdirSync(join(webFolder, 'assets'));
  writeFileSync(join(webFolder, 'assets/page.js'), 'export {};');
  writeFileSync(
    join(webFolder, 'index.html'),
    `<html><head><meta http-equiv="Content-Security-Policy" content="default-src 'self'" /></head></html>`,
  );
  updateFolder = mkdtempSync(join(tmpdir(), 'updates-'));
  cloud = await startTestCloud({ webFolder, updateFolder, fault: () => fault });
});
afterAll(() => cloud.close());

const get = (path: string) => fetch(cloud.origin + path);

test('every address of the web page answers the page, with its policy as a header', async () => {
  for (const path of ['/', '/sign-in?client_id=x', '/websites']) {
    const response = await get(path);
    expect(response.headers.get('content-security-policy')).toBe(
      "default-src 'self'; frame-ancestors 'none'",
    );
    expect(await response.text()).toContain('<head><base href="/">');
  }
  expect(await (await get('/assets/page.js')).text()).toBe('export {};');
  for (const path of ['/assets/none.js', '/assets/..%2findex.html', '/nowhere', '/api/nowhere']) {
    const response = await get(path);
    expect([response.status, typeof (await response.json()).error]).toEqual([404, 'string']);
  }
});

test.each([
  ...['/github/authorize', '/connector-sign-in', '/github/me/site/settings/access'],
  ...['/usage-analytics', '/api/auth/sign-in/email', '/api/invites/preview'],
])('a stranger who sends %s a form without end is read no further', async (path) => {
  const endless = new ReadableStream({
    pull: (controller) => controller.enqueue(Buffer.alloc(64 * 1024, 'a=b&')),
  });
  const headers = { 'Content-Type': 'application/json' };
  if (!path.startsWith('/api/')) headers['Content-Type'] = 'application/x-www-form-urlencoded';
  const sent = { method: 'POST', headers, body: endless, duplex: 'half' } as RequestInit;
  const response = await fetch(cloud.origin + path, sent);
  expect(response.status).toBe(413);
});

test('a release is there from the moment its files are, and gone with them', async () => {
  const policy = '/updates/releases.json';
  expect((await get(policy)).status).toBe(404);
  writeFileSync(join(updateFolder, 'releases.json'), '{"rings":{}}');
  const response = await get(policy);
  expect(await response.json()).toEqual({ rings: {} });
  expect(response.headers.get('cache-control')).toBe('no-cache');
  for (const path of ['..%2fbase', '.hidden', 'a%2fb'])
    expect((await get(`/updates/${path}`)).status).toBe(404);
});

test('people download the release that is for everybody, while its installer is there', async () => {
  const state = async () =>
    (await fetch(`${cloud.origin}/download/mac`, { method: 'HEAD' })).status;
  const release = (dmg: string) => ({ version: '1', signed: true, files: { dmg, zip: 'a.zip' } });
  const rings = { team: release('Next.dmg'), stable: release('App.dmg') };
  writeFileSync(join(updateFolder, 'releases.json'), JSON.stringify({ rings }));
  writeFileSync(join(updateFolder, 'Next.dmg'), 'next');
  expect(await state()).toBe(404);
  writeFileSync(join(updateFolder, 'App.dmg'), 'app');
  expect(await state()).toBe(200);
  expect(await (await get('/download/mac')).text()).toBe('app');
  expect((await get('/download/windows')).status).toBe(404);
});

test('whoever breaks off a connection that leads nowhere does not end the service', async () => {
  const socket = connect(cloud.port, '127.0.0.1');
  socket.write('GET / HTTP/1.1\r\nHost: x\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n\r\n');
  await new Promise((resolve) => socket.once('data', resolve));
  socket.resetAndDestroy();
  expect((await get('/health')).status).toBe(200);
});

test('a proxy may ask after the health of the service as simply as it can', async () => {
  const socket = connect(cloud.port, '127.0.0.1');
  socket.write('GET /health HTTP/1.0\r\n\r\n');
  expect(await text(socket)).toMatch(/^HTTP\/1.1 200 .*"ready"/s);
});

test('from a page without an origin only known words are counted, and nothing else is taken', async () => {
  const post = (path: string, record: object) =>
    fetch(cloud.origin + path, {
      method: 'POST',
      headers: { Origin: 'null' },
      body: JSON.stringify(record),
    });
  const record = { schema: 1, event: 'trellane_screen_view', surface: 'web', screen: 'team' };
  for (const sent of [record, record, { ...record, screen: 'Ann' }, { ...record, user: 'Ann' }])
    expect((await post('/usage-analytics', sent)).status).toBe(204);
  const counts = await cloud.database.selectFrom('usage_counts').selectAll().execute();
  expect(counts).toEqual([
    { day: expect.anything(), surface: 'web', screen: 'team', action: '', count: 2 },
  ]);
  expect((await post('/api/workspaces', record)).status).toBe(403);
});

test('a newer app is understood as far as the service knows what it asks for', async () => {
  const { cookie } = await cloud.person('newer@example.com');
  const post = async (path: string, body: object) => {
    const headers = { cookie, 'Content-Type': 'application/json' };
    const sent = { method: 'POST', headers, body: JSON.stringify(body) };
    const response = await fetch(cloud.origin + path, sent);
    return { status: response.status, answer: await response.json() };
  };
  const made = await post('/api/workspaces', { name: 'Studio', colour: { name: 'red' } });
  expect(made.status).toBe(200);
  const claim = { ...desktop(), quietly: true };
  const org = `/api/workspaces/${made.answer.id}`;
  expect((await post(`${org}/workflow/claim`, claim)).answer).toEqual({ task: null });
  expect(await post(`${org}/weather`, {})).toEqual({
    status: 404,
    answer: {
      error: 'The service is older than this app, and has to be updated before it can do this.',
      code: 'unknown_request',
    },
  });
});

test('tests can let a request fail in every way a network has', async () => {
  const answers: unknown[] = [];
  for (fault of [
    { kind: 'status', status: 429, retryAfter: 7 },
    { kind: 'status', status: 403, error: 'No.', code: 'access_required' },
    { kind: 'html', status: 502 },
    { kind: 'half-json' },
    { kind: 'late', milliseconds: 30 },
  ] as const) {
    const response = await get('/api/me');
    answers.push([response.status, response.headers.get('retry-after'), await response.text()]);
  }
  fault = undefined;
  expect(answers).toEqual([
    [429, '7', '{"error":"Trellane is busy. Try again shortly."}'],
    [403, null, '{"error":"No.","code":"access_required"}'],
    [502, null, expect.stringContaining('<!doctype html>')],
    [200, null, expect.not.stringContaining('}')],
    [200, null, '{"user":null}'],
  ]);
});
