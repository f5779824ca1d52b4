/*
 * Checks the two tests a request must pass on its way to the cloud service. `parseCloudRequest`
 * hands back a request it admits and throws on others; `cloudRequestFits` answers whether a
 * request is within the size allowed for its path. Many refused rows differ from an admitted one
 * in a single detail, so a change to a route should be tried against both tables. The ids and
 * paths at the top are shared by all of them.
 */
import { expect, test } from 'vitest';
import { parseCloudRequest } from './admission.ts';
import { cloudRequestFits } from './size.ts';

const id = '11111111-1111-4111-8111-111111111111';
/**
 * Has the length and characters of a UUID, but `f` as its version and variant. A support case is
 * admitted with it, a workspace is not.
 */
const noUuid = '11111111-1111-f111-f111-111111111111';
const org = `/api/workspaces/${id}`;
const site = `${org}/sites/${id}`;
const commit = 'a'.repeat(40);
const report = `/api/support/chats/${id}/reports`;

type Case = [method: string, path: string, body?: unknown];

test.each<Case>([
  ['GET', '/api/me'],
  ['POST', '/api/workspaces', { name: 'A' }],
  ['POST', '/api/invites/accept', null],
  ['DELETE', `${org}/chats/${id}`],
  ['GET', `${org}/workflow/tasks?agentSources=1&siteId=${id}`],
  ['GET', `${org}/workflow/schedules?siteId=${id}`],
  ['GET', `${org}/workflow/skills?siteId=${id}`],
  ['PUT', `${org}/workflow/skills/${id}`, {}],
  ['PUT', `${site}/workflow/branches`, { staging: 'main' }],
  ['PUT', `${site}/workflow/agents/seo-2`, {}],
  ['GET', `${org}/chats/search?q=a+b&site=general&cursor=${'c'.repeat(1024)}`],
  ['GET', `${org}/repositories/skills?commit=${commit}`],
  ['GET', `${site}/repositories/context/file?path=a%2Fb.md&commit=${commit}`],
  ['GET', `${site}/repositories/skills/history?before=${commit}`],
  ['GET', `/api/support/cases/${noUuid}`],
  ['POST', '/api/support', 'text'],
  ['POST', `${report}/${id}/send`, { version: 'b'.repeat(64), diagnostics: { a: 1 } }],
  ['POST', `${report}/${id}/dismiss`, {}],
  ['PUT', '/api/me/learning-consent', { consent: false, source: 'settings' }],
  ['GET', '/api/account/github/connection'],
  ['PUT', `${org}/release-channel`, { channel: 'beta' }],
])('admits %s %s', (method, path, body) => {
  // A row without a body sends no such field, whereas `null` is a body: accepting an invitation
  // takes it, and reading the learning consent is refused with it.
  const request = body === undefined ? { path, method } : { path, method, body };
  expect(parseCloudRequest(request)).toEqual(request);
});

const unsupported = 'Unsupported cloud request.';
const backup = 'Website backup data is private to the native copy service.';
// The fourth value is the sentence expected, the general one if absent. Doubled slashes must not
// hide a private path, nor percent-encoding a `..` in the path of a file. An agent's name may end
// in a digit, as `seo-2`, but not begin with one.
test.each<[...Case, string?]>([
  ['POST', `${site}/copy/start`, {}, backup],
  ['GET', `/api//workspaces/${id}//sites/a///copy`, undefined, backup],
  [
    'POST',
    `${site}/workflow//setup`,
    {},
    'Workflow setup and verification use the typed native service.',
  ],
  ['GET', '/api/workspaces/../admin'],
  ['GET', 'https://example.org/api/me'],
  ['PUT', org, {}],
  ['GET', `${org}/chats?all=1`],
  ['GET', `${org}/workflow/tasks?siteId=${id}&siteId=${id}`],
  ['GET', `${org}/workflow/tasks?siteId=${id}#a`],
  ['GET', `${org}/workflow/tasks?agentSources=2`],
  ['GET', `/api/workspaces/${noUuid}/workflow/tasks?agentSources=1`],
  ['GET', `${org}/workflow/schedules?`],
  ['PUT', `${site}/workflow/execution`, []],
  ['PUT', `${site}/workflow/agents/2-seo`, {}],
  ['GET', `${org}/chats/search?q=ab+&site=general`],
  ['GET', `${org}/chats/search?q=abc&site=general`, null],
  ['GET', `${org}/repositories/context?commit=${commit}`],
  ['GET', `${site}/repositories/context/file?path=a?b`],
  ['GET', `${site}/repositories/context/file?path=..%2Fsecret`],
  ['GET', '/api/me/learning-consent', null],
  ['GET', '/api/me', {}],
  ['POST', '/api/support'],
  ['POST', `${report}/${id}/dismiss`, { now: true }],
  ['PUT', `${org}/release-channel`, { channel: 'team' }],
])('refuses %s %s', (method, path, body, reason = unsupported) => {
  const request = body === undefined ? { path, method } : { path, method, body };
  expect(() => parseCloudRequest(request)).toThrow(reason);
});

test('refuses a body that is nested deeper than it can be read', () => {
  let body: unknown = {};
  // Each round wraps the last body, which makes 20,000 levels. Reading that recursively can
  // exhaust the stack, and the caller must still get the ordinary refusal.
  for (let depth = 0; depth < 20_000; depth++) body = { body };
  const request = { path: '/api/workspaces', method: 'POST', body };
  expect(() => parseCloudRequest(request)).toThrow('This request is not valid.');
});

test('takes a request without a method as a read, and no other fields', () => {
  expect(parseCloudRequest({ path: '/api/me', body: undefined }).method).toBe('GET');
  // `copying` only begins like the private `copy`, so the whole segment has to match.
  expect(parseCloudRequest({ path: `${site}/copying` }).path).toBe(`${site}/copying`);
  expect(() => parseCloudRequest({ path: '/api/me', headers: {} })).toThrow('headers');
});

/**
 * Base64 writes 3 bytes as 4 characters, so `bytes` should be a multiple of 3: 3000 bytes become
 * 4000 characters.
 */
const image = (bytes: number) => ({
  id,
  name: 'screen.png',
  dataUrl: `data:image/png;base64,${'A'.repeat((bytes / 3) * 4)}`,
});
/**
 * `more` is spread last, so it can replace the images as well as add a foreign field.
 */
const message = (content: string, count = 0, more = {}) => ({
  id,
  role: 'user',
  content,
  images: Array.from({ length: count }, () => image(3000)),
  provider: null,
  status: 'complete',
  ...more,
});
const files = (data: string, path = 'a/b.md') => ({
  expectedHead: null,
  operationId: id,
  message: '',
  files: [{ path, data, executable: false }],
});
/**
 * Longer than the 130,000 characters of an ordinary request, so it fits only where a route allows
 * more.
 */
const long = 'x'.repeat(150_000);
/**
 * What the JSON takes around the body, its two quotes included. A body of 130,000 less this makes
 * a request of exactly 130,000 characters.
 */
const overhead = JSON.stringify({ path: '/api/me', method: 'POST', body: '' }).length;

// The ordinary limit counts characters, so `€` costs one there; for messages and support it costs
// its 3 bytes. Thus 7,000,000 of them are 21,000,000 bytes, over the 20,971,520 of 20 MiB. Three
// images of 3,000,000 bytes pass the 8,388,608 of 8 MiB. The support text leaves 2 bytes for its
// quotes, which makes exactly 9 MiB.
test.each<[string, string, unknown, boolean]>([
  ['130,000 characters', '/api/me', '€'.repeat(130_000 - overhead), true],
  ['130,001 characters', '/api/me', 'x'.repeat(130_001 - overhead), false],
  ['a long message', `${org}/chats/${id}/messages`, message(long), true],
  ['20 images', `${org}/chats/${id}/messages`, message(long, 20), true],
  ['21 images', `${org}/chats/${id}/messages`, message(long, 21), false],
  ['a foreign field', `${org}/chats/${id}/messages`, message(long, 0, { a: 1 }), false],
  [
    'images over 8 MiB',
    `${org}/chats/${id}/messages`,
    message('', 0, { images: Array.from({ length: 3 }, () => image(3_000_000)) }),
    false,
  ],
  [
    'a message over 20 MiB in bytes',
    `${org}/chats/${id}/messages`,
    message('€'.repeat(7e6)),
    false,
  ],
  ['a file', `${site}/repositories/context/files`, files(long), true],
  ['a file for the workspace', `${org}/repositories/skills/files`, files(long), true],
  ['a file outside', `${site}/repositories/context/files`, files(long, '../b'), false],
  ['a file for the workspace’s context', `${org}/repositories/context/files`, files(long), true],
  ['a file in a repository that is none', `${org}/repositories/other/files`, files(long), false],
  ['a new skill', `${org}/workflow/skills`, { instructions: long }, true],
  ['a skill’s next version', `${org}/workflow/skills/${id}`, { instructions: long }, true],
  ['9 MiB for support', '/api/support', 'x'.repeat(9 * 1024 * 1024 - 2), true],
  ['one byte more', '/api/support', 'x'.repeat(9 * 1024 * 1024 - 1), false],
  ['9 MiB of wide characters', '/api/support', '€'.repeat(4 * 1024 * 1024), false],
])('a request of %s fits or not', (_case, path, body, fits) => {
  expect(cloudRequestFits({ path, method: 'POST', body: body as string })).toBe(fits);
});
