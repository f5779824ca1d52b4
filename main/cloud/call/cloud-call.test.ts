/*
 * Runs the cloud call against a real HTTP server on this computer, and checks the time limits of
 * the routes without one. A test sets `answer` to decide how the server responds, makes a `call`,
 * and then looks at `received` or at the error that `failure` hands over. Both `received` and
 * `answer` are shared and set back before each test, while `cookie` keeps what the last test wrote
 * to it. The server notes a request before it answers, so a request counts even where its answer
 * breaks off.
 */
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { cloudErrorMessage } from '../../../shared/errors/index.ts';
import { CloudRequestError } from '../../base/errors/index.ts';
import { createCloudCall, EXTENSION_REQUIRED } from './cloud-call.ts';
import { routeLimit } from './route-limit.ts';

interface Received {
  method?: string;
  url?: string;
  headers: IncomingMessage['headers'];
  body: string;
}
const received: Received[] = [];
let answer: (response: ServerResponse) => void;
const server = createServer(async (request, response) => {
  let body = '';
  for await (const part of request) body += part;
  received.push({ method: request.method, url: request.url, headers: request.headers, body });
  answer(response);
});

let apiOrigin: string;
beforeAll(async () => {
  // Port 0 lets the system choose a free port, so the origin is known only once the server
  // listens.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  apiOrigin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
afterAll(() => {
  // `close` alone takes no new connections but waits for those still busy, such as one whose
  // answer was never finished.
  server.closeAllConnections();
  server.close();
});
beforeEach(() => {
  received.length = 0;
  answer = (response) => response.end('{"done": true}');
});

let cookie = '';
const startBrowserBridge = vi.fn(async () => ({ ready: false }));
/**
 * Builds the call anew each time, because `apiOrigin` has no value until the server listens. The
 * cookie is passed as a function and so read when the request is sent.
 */
const call = (...[path, ...rest]: Parameters<ReturnType<typeof createCloudCall>>) =>
  createCloudCall({ apiOrigin, cookie: () => cookie, startBrowserBridge })(path, ...rest);
/**
 * Turns the expected rejection into a value. The error thrown on success is not caught by the
 * second handler of the same `then`, so a call that wrongly succeeds fails the test.
 */
const failure = (promise: Promise<unknown>) =>
  promise.then(
    () => {
      throw new Error('The call did not fail.');
    },
    (error: unknown) => error as Error,
  );

test('sends the cookie of the moment, the origin of the app, and a body only when there is one', async () => {
  cookie = 'session=one';
  expect(await call('/api/me?x=1')).toEqual({ done: true });
  cookie = '';
  // `null` is a body, sent as the text `null` with a content type; only `undefined` means that
  // there is none.
  await call('/api/items', 'DELETE', null);
  expect(received).toMatchObject([
    {
      method: 'GET',
      url: '/api/me?x=1',
      headers: { cookie: 'session=one', origin: 'app.brightfen.trellane:/' },
      body: '',
    },
    {
      method: 'DELETE',
      url: '/api/items',
      headers: { cookie: '', 'content-type': 'application/json' },
      body: 'null',
    },
  ]);
  // `toMatchObject` passes over headers it was not told of, so the absence of this one needs its
  // own check.
  expect(received[0]?.headers).not.toHaveProperty('content-type');
});

const reference = '0123abcd-0123-0123-0123-0123456789ab';
// The last column holds only what differs from a plain refusal. A `retry-after` of 30 becomes 30 *
// 1000 = 30,000 ms; 0 seconds count as no pause, and a date is not read because only digits are. A
// reference must be 36 lower-case characters, so capitals and the one cut to 35 are dropped.
test.each<[string, number, Record<string, string>, unknown, Partial<CloudRequestError>]>([
  [
    'a conflict',
    409,
    {},
    { error: 'Someone else changed this.', code: 'revision_conflict', reference },
    { message: 'Someone else changed this.', code: 'revision_conflict', reference },
  ],
  ['an error that is no text', 400, {}, { error: { a: 1 }, code: 5 }, { code: undefined }],
  ['an answer that is no object', 500, {}, null, { retryAfterMs: undefined }],
  ['a pause', 429, { 'retry-after': '30' }, {}, { retryAfterMs: 30_000 }],
  ['no pause', 429, { 'retry-after': '0' }, {}, { retryAfterMs: undefined }],
  [
    'a pause as a date',
    503,
    { 'retry-after': 'Wed, 21 Oct 2065 07:28:00 GMT' },
    {},
    { retryAfterMs: undefined },
  ],
  ['a reference in capitals', 500, {}, { reference: reference.toUpperCase() }, {}],
  ['a short reference', 500, {}, { reference: reference.slice(1) }, {}],
])('reads a refusal with %s', async (_case, status, headers, body, expected) => {
  answer = (response) => response.writeHead(status, headers).end(JSON.stringify(body));
  const error = await failure(call('/api/items'));
  expect(error).toBeInstanceOf(CloudRequestError);
  // The message of an `Error` is not enumerable, so the spread leaves it out and it is added by
  // hand. `toEqual` treats a field that is undefined like an absent one.
  expect({ ...error, message: error.message }).toEqual({
    message: 'The cloud request failed.',
    status,
    reference: undefined,
    retryAfterMs: undefined,
    code: undefined,
    ...expected,
  });
});

const notReached = 'Trellane could not be reached. Check your connection and try again.';
const tooLate =
  'Trellane did not answer in time. The action may still finish, so check its result before trying again.';
// None of these bodies is whole JSON, so the status and the content type decide: the same `<html>`
// is a `SyntaxError` with 500 and a `TypeError` with 403. The last column is the sentence a person
// reads; the fallback passed below shows where the error says nothing of its own. The last row
// promises 50 bytes and cuts the connection after 5, when the headers have already gone out.
test.each<[string, (response: ServerResponse) => void, string, string]>([
  ['a page of HTML', (r) => r.writeHead(500).end('<html>'), 'SyntaxError', 'Could not load this.'],
  [
    'a proxy before a service that is away',
    (r) => r.writeHead(502).end('<'),
    'TypeError',
    notReached,
  ],
  ['a proxy that sends nobody there', (r) => r.writeHead(503).end('<'), 'TypeError', notReached],
  [
    'the sign-in page of a Wi-Fi',
    (r) => r.writeHead(200, { 'content-type': 'text/html' }).end('<html>'),
    'TypeError',
    notReached,
  ],
  ['one that forbids the rest', (r) => r.writeHead(403).end('<html>'), 'TypeError', notReached],
  ['a proxy that gave up', (r) => r.writeHead(504).end('<'), 'TimeoutError', tooLate],
  [
    'a page of HTML about its size',
    (r) => r.writeHead(413).end('<html>'),
    'Error',
    'This request is larger than Trellane accepts.',
  ],
  ['an empty success', (r) => r.writeHead(204).end(), 'SyntaxError', 'Could not load this.'],
  ['half a JSON text', (r) => r.end('{"title": "Hel'), 'SyntaxError', 'Could not load this.'],
  ['a cut connection', (r) => r.destroy(), 'TypeError', notReached],
  [
    'a connection cut inside the answer',
    (r) => r.writeHead(200, { 'content-length': 50 }).write('{"a":', () => r.destroy()),
    'TypeError',
    notReached,
  ],
])('fails on %s without blaming the request', async (_case, respond, name, sentence) => {
  answer = respond;
  const error = await failure(call('/api/items'));
  expect(error.name).toBe(name);
  expect(cloudErrorMessage(error, 'Could not load this.')).toBe(sentence);
});

test('ends when the time is up, before the answer and inside it', async () => {
  // The first server never answers; the second sends its headers and then stalls in the body. The
  // 60 ms replace the limit of the route and must cover the reading of the body too.
  for (const respond of [() => {}, (response: ServerResponse) => response.write('{"a":')]) {
    answer = respond;
    const error = await failure(call('/api/items', 'POST', {}, 60));
    expect(cloudErrorMessage(error)).toMatch(/^Trellane did not answer in time\./);
  }
});

test("ends with the caller's own reason", async () => {
  const reason = new Error('Stopped.');
  const caller = new AbortController();
  answer = (response) => {
    // Requests whose time was up may still arrive.
    if (response.req.url !== '/api/a') return;
    response.write('{"a":');
    // Aborts after a part of the body is written, so the answer can never be complete when the
    // reason arrives.
    caller.abort(reason);
  };
  expect(await failure(call('/api/a', 'GET', undefined, undefined, caller.signal))).toBe(reason);
  // The signal is aborted before this call begins, so it must fail with the same reason and never
  // reach the server.
  expect(await failure(call('/api/b', 'GET', undefined, undefined, caller.signal))).toBe(reason);
  const urls = received.map(({ url }) => url);
  expect(urls).toContain('/api/a');
  expect(urls).not.toContain('/api/b');
});

test('connects no website without the browser extension', async () => {
  const org = '/api/workspaces/00000000-0000-4000-8000-000000000000';
  // The bridge answers `ready: false` without a problem, which brings up the default sentence. The
  // refusal comes before the request, so nothing is received.
  for (const end of ['/sites', '/sites/a/connect-website', '/sites/a/adm-connect-website'])
    expect((await failure(call(org + end, 'POST', {}))).message).toBe(EXTENSION_REQUIRED);
  expect(received).toEqual([]);
  await call(`${org}/sites`);
  // Holds for one call only; after it the bridge is not ready again. Reading the same path with
  // GET, as above, does not ask the bridge at all.
  startBrowserBridge.mockResolvedValueOnce({ ready: true });
  await call(`${org}/sites`, 'POST', {});
  startBrowserBridge.mockRejectedValueOnce(new Error('No port is free.'));
  expect((await failure(call(`${org}/sites`, 'POST', {}))).message).toBe('No port is free.');
  // The third POST is absent: when the bridge itself fails, its error goes to the caller and
  // nothing is sent.
  expect(received.map(({ method }) => method)).toEqual(['GET', 'POST']);
});

const id = '11111111-1111-4111-8111-111111111111';
/**
 * Has the 36 characters that `{any}` takes but is no UUID, so it tells routes with `{any}` from
 * those with `{id}`.
 */
const noUuid = 'ffffffff-ffff-ffff-ffff-fffffffffff-';
const org = `/api/workspaces/${id}`;
const command = (timeoutSeconds?: unknown, operation = 'hosting.server.execute') => ({
  operation,
  data: { timeoutSeconds, script: 'ls' },
});
// A command gets its own time and 15 seconds more: 900 gives 915, and none given means 120, so
// 135. 901 is out of range and gets the 65 seconds of any other operation. Other methods than POST
// get 20, even on a slow path.
test.each<[string, number, unknown?, string?]>([
  ['/api/me', 20],
  [`${org}/workflow/tasks/${id}/context/files`, 120],
  [`${org}/workflow/tasks/${noUuid}/context/files`, 20],
  [`${org}/workflow/tasks/${id}/context/files`, 20, {}, 'PUT'],
  [`${org}/app-operations`, 135, command()],
  [`/api/workspaces/${noUuid}/app-operations`, 915, command(900)],
  [`${org}/app-operations`, 65, command(901)],
  [`${org}/app-operations`, 65, command(5, 'site.create')],
  ['/api/support', 90],
  [`/api/support/chats/${noUuid}/reports/${id}/send`, 90],
  [`${org}/sites/${id}/repository/seed`, 65],
  [`${org}/sites/${id}/repositories/context/objects`, 120],
  [`${org}/sites/${id}/repositories/skills/files`, 120],
  [`${org}/repositories/skills/files`, 120],
  [`${org}/repositories/context/files`, 120],
  [`${org}/connectors/figma/context`, 65],
  [`${org}/sites`, 65],
  [`${org}/sites`, 20, undefined, 'GET'],
  [`${org}/sites/${id}/folder`, 65],
  [`${org}/sites/${id}/connect-website`, 20],
  [`${org}/sites/${id}/godaddy-verify`, 65],
])('gives %s %i seconds', (path, seconds, body = {}, method = 'POST') => {
  expect(routeLimit(path, method, body)).toBe(seconds * 1000);
});
