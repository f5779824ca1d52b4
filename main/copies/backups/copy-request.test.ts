/*
 * Tests the request function of `createCopyRequest` against a real HTTP server on the loopback
 * address. `requestTo` starts a server with the given listener, signs in an account at its origin
 * and returns that account together with a ready request. The server is kept in the shared
 * `close`, which runs after each test. The cases cover the paths that may be asked for, the pace
 * of requests, the wording of refusals, and answers that must not count.
 */
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterEach, expect, test } from 'vitest';
import { copyRequests, filled } from '../../../shared/cloud/index.ts';
import { cloudErrorMessage, notReached } from '../../../shared/errors/index.ts';
import { signedInAt } from '../../test-session.ts';
import { createCopyRequest } from './copy-request.ts';

const id = '10000000-0000-4000-8000-00000000000a';
const path = `/api/workspaces/${id}/sites/${id}/copy/${id}`;
const MOST_BYTES = 16 * 1024 * 1024;

/**
 * Does nothing until a test has started its server, so the hook can call it in any case.
 */
let close = () => {};
afterEach(() => close());

async function requestTo(answer: RequestListener) {
  // Port 0 lets the system choose a free one, which is read from `server.address()` below.
  const server = createServer(answer).listen(0, '127.0.0.1');
  await new Promise((done) => server.once('listening', done));
  close = () => void server.close().closeAllConnections();
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const { account, session } = signedInAt(origin, 'one');
  const request = createCopyRequest();
  const { signal } = new AbortController();
  return { account, request: (to = path) => request(session, to, 'POST', {}, signal) };
}

test('only what a copy needs is asked for', async () => {
  const { request } = await requestTo((_, response) => response.end('{}'));
  const source = filled(copyRequests.source, { org: id, site: id });
  await expect(request(source.path)).resolves.toEqual({});
  await expect(request('/api/me')).rejects.toThrow();
});

test('requests follow one another with a pause, also after one that failed', async () => {
  let [open, sent] = [0, 0];
  const { request } = await requestTo((_, response) => {
    // `open` counts the requests under way, so one that overlaps another gets 500 and would change
    // the expected results. `sent` makes the first one fail with 409, which must not stop those
    // queued behind it.
    response.statusCode = ++open > 1 ? 500 : ++sent === 1 ? 409 : 200;
    setTimeout(() => {
      open--;
      response.end('{}');
    }, 20);
  });
  const begun = performance.now();
  const answers = await Promise.allSettled([request(), request(), request()]);
  expect(answers.map(({ status }) => status)).toEqual(['rejected', 'fulfilled', 'fulfilled']);
  // Three answers of about 20 ms take some 60 ms, so the rest of the 195 must be pauses between
  // the requests.
  expect(performance.now() - begun).toBeGreaterThan(195);
});

// The service's own sentence is shown if the answer is JSON with a message of moderate length. One
// of 501 characters, or HTML, gives way to the general sentence.
test.each([
  [
    409,
    '{"error":"The server is full."}',
    'The server is full. (HTTP 409). Existing copies were preserved.',
  ],
  [403, '{"error":"This website is not yours."}', 'This website is not yours. (HTTP 403).'],
  [409, `{"error":"${'x'.repeat(501)}"}`, 'The website backup request was refused. (HTTP 409).'],
  [409, '<html>', 'The website backup request was refused. (HTTP 409).'],
])('a refusal %# is told in one sentence', async (status, body, sentence) => {
  const { request } = await requestTo((_, response) => response.writeHead(status).end(body));
  await expect(request()).rejects.toThrow(sentence);
});

test.each<[string, RequestListener]>([
  [
    'a connection that breaks inside an answer',
    (_, response) => {
      // Announces 50 bytes and drops the connection after the first few, so the client has a
      // status of 200 but never a whole answer.
      const half = response.writeHead(200, { 'Content-Length': 50 });
      half.write('{"items":', () => response.destroy());
    },
  ],
  [
    'a Wi-Fi’s sign-in page to which all requests lead',
    ({ url }, response) =>
      url === '/sign-in'
        ? response.end('<html>')
        : response.writeHead(302, { location: '/sign-in' }).end(),
  ],
  ['a sign-in page that forbids the rest', (_, response) => response.writeHead(403).end('<html>')],
  ['a sign-in page that says so', (_, response) => response.writeHead(511).end('<html>')],
  [
    'a sign-in page for programs',
    (_, response) => response.writeHead(511).end('{"error":"Sign in first."}'),
  ],
])('%s counts as none, so that the copy goes on later', async (_, answer) => {
  const { request } = await requestTo(answer);
  const failure = await request().catch((error) => error);
  expect(cloudErrorMessage(failure)).toBe(notReached);
});

test('nothing is sent elsewhere, and no answer counts that is too large or for another session', async () => {
  // The two quotation marks of the JSON text bring the body to exactly `MOST_BYTES`, the largest
  // size that still counts.
  let body = JSON.stringify('x'.repeat(MOST_BYTES - 2));
  let sent = 0;
  const changed = 'The signed-in website copy context changed.';
  const { request, account } = await requestTo((_, response) => {
    // The account changes to another session while the third request awaits its answer.
    if (++sent === 3) account.confirm('kim', 'two');
    response.end(body);
  });
  await expect(request(path.toUpperCase())).rejects.toThrow(changed);
  await expect(request(`${path}/../../../../../me`)).rejects.toThrow(changed);
  // Changed case and `..` segments are refused before anything leaves the computer.
  expect(sent).toBe(0);
  expect(await request()).toHaveLength(MOST_BYTES - 2);
  // One more byte exceeds the limit, although the JSON itself stays valid.
  body += ' ';
  await expect(request()).rejects.toThrow(changed);
  body = '{}';
  await expect(request()).rejects.toThrow(changed);
  await expect(request()).rejects.toThrow(changed);
  // The third request was sent and its answer discarded; the fourth was refused beforehand,
  // because its session was no longer the current one.
  expect(sent).toBe(3);
});
