import { appendFileSync, mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { commitFiles, headOf } from '../cloud/github/index.ts';
import { placeExampleRepositories } from '../cloud/seed/index.ts';
import { checkoutGitHubSource, createWebsiteSources } from '../main/website-source/index.ts';
import type { SourceTree, WebsiteSourceStatus } from '../shared/bridge/index.ts';
import { type ExampleWebsite, openExampleWebsite } from './support/example-website.ts';

let example: ExampleWebsite;
const gitHubFolder = mkdtempSync(join(tmpdir(), 'github-'));
const repository = join(gitHubFolder, 'robin-vale/harbor-bakery.git');
beforeAll(async () => {
  example = await openExampleWebsite({ gitHubFolder });
  await placeExampleRepositories({ database: example.cloud.database, gitHubFolder });
});
afterAll(() => example.cloud.close());

let root: string;
let sources: ReturnType<typeof createWebsiteSources>;
beforeEach(() => {
  example.faults.next = undefined;
  root = mkdtempSync(join(tmpdir(), 'sources-'));
  const { api, cookie, cloud, userId } = example;
  const { origin } = cloud;
  sources = createWebsiteSources({
    file: join(root, 'bindings.json'),
    workspaceRoot: join(root, 'trellanes'),
    user: () => userId,
    api: (path) => api(path),
    origin,
    checkout: (cwd, endpoint, signal = new AbortController().signal) =>
      checkoutGitHubSource({ cwd, endpoint, origin, cookie: () => cookie, api, signal }),
    showInFolder() {},
  });
});

const ask = <Answer>(action: string, more = {}) => {
  const { orgId, siteId } = example;
  return sources.handle({ action, orgId, siteId, ...more }) as Promise<Answer>;
};
const get = (update = false) =>
  ask<WebsiteSourceStatus>('get', { address: 'https://harborbakery.example', update });

async function publish(content: string) {
  const parent = await headOf(repository, 'main');
  const author = { name: 'Ana', email: 'ana@example.com' };
  const files = [{ path: 'notes.txt', content }];
  await commitFiles(repository, { branch: 'main', parent, message: 'Note', author, files });
}

test('a website’s files come whole, with their history, and are read and searched there', async () => {
  expect(await ask('status')).toEqual({
    bound: false,
    repository: 'robin-vale/harbor-bakery',
    branch: 'main',
  });
  const got = await get();
  expect(got).toMatchObject({ bound: true, upToDate: true, history: 'full', branch: 'main' });
  expect(readdirSync(join(root, 'trellanes'))).toEqual(['harborbakery.example']);
  const { files } = await ask<SourceTree>('tree');
  expect(files.map(({ path }) => path)).toContain('templates/index.html');
  expect(await ask('file', { path: 'style.css' })).toMatchObject({
    content: expect.stringContaining('Theme Name: Harbor'),
  });
  expect(await ask('search', { query: 'BORDER-left' })).toMatchObject({
    matches: [{ path: 'style.css' }],
    incomplete: false,
  });
  await expect(ask('file', { path: '.git/config' })).rejects.toThrow('Choose a file inside');
});

test('an update brings the newest version beside the old one, and keeps work that is only here', async () => {
  const first = await get();
  await publish(`${Date.now()}`);
  expect(await get()).toMatchObject({ upToDate: false });
  expect(await get(true)).toMatchObject({ upToDate: true });
  if (first.bound) expect(readdirSync(first.path)).toContain('style.css');

  const second = await ask<WebsiteSourceStatus>('status');
  if (second.bound) appendFileSync(join(second.path, 'style.css'), '/* mine */');
  await publish('later');
  await expect(get(true)).rejects.toThrow('changes of its own');
  expect(await ask('status')).toMatchObject({ bound: true, upToDate: false });
});

test('a broken download leaves nothing half, and the next one succeeds', async () => {
  example.faults.next = (_, path) =>
    path.endsWith('/git-upload-pack') ? { kind: 'status', status: 502 } : undefined;
  await expect(get()).rejects.toThrow('could not download');
  expect(readdirSync(join(root, 'trellanes/harborbakery.example'))).toEqual([]);
  example.faults.next = undefined;
  const got = await get();
  expect(got.bound).toBe(true);
  if (got.bound) rmSync(got.path, { recursive: true });
  expect(await ask('status')).toMatchObject({
    bound: false,
    problem: 'The folder was moved or deleted. Get the files again.',
  });
  expect(await get()).toMatchObject({ bound: true });
});
