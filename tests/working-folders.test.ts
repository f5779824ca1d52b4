import { execFileSync } from 'node:child_process';
import { mkdtempSync } from 'node:fs';
import { readdir, readFile, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import type { Fault } from '../cloud/http/faults.ts';
import { EXAMPLE_ACCOUNT, seedExample } from '../cloud/seed/index.ts';
import { PASSWORD, signInCookie, startTestCloud, type TestCloud } from '../cloud/test-cloud.ts';
import { createCloudCall } from '../main/cloud-call/index.ts';
import { saveContextRepository } from '../main/context-repository/index.ts';
import { prepareBrightfenCore } from '../main/runtime-content/index.ts';
import {
  createContextAvailabilityRequest,
  createWorkspacePreparation,
  loadWebsiteDocuments,
  syncWebsiteContext,
  type WorkspaceApi,
} from '../main/workspaces/index.ts';

let cloud: TestCloud;
let fault: ((method: string, path: string) => Fault | undefined) | undefined;
let api: WorkspaceApi;
let userId: string;
let orgId: string;
let siteId: string;
let root: string;
const preparation = createWorkspacePreparation(prepareBrightfenCore);

beforeAll(async () => {
  cloud = await startTestCloud({ fault: (method, path) => fault?.(method, path) });
  await seedExample(cloud.database, cloud.signIn, PASSWORD);
  const cookie = await signInCookie(cloud.origin, EXAMPLE_ACCOUNT);
  const call = createCloudCall({
    apiOrigin: cloud.origin,
    cookie: () => cookie,
    startBrowserBridge: async () => ({ ready: false }),
  });
  api = (path, method, body) => call(path, method, body);
  const { user } = (await api('/api/me')) as { user: { id: string } };
  userId = user.id;
  const website = await cloud.database
    .selectFrom('websites')
    .select(['id', 'workspace_id'])
    .where('name', '=', 'Harbor Bakery')
    .executeTakeFirstOrThrow();
  [orgId, siteId] = [website.workspace_id, website.id];
}, 30_000);
afterAll(() => cloud.close());
beforeEach(() => {
  fault = undefined;
  root = mkdtempSync(join(tmpdir(), 'work-'));
});

const chatId = 'c0ffee00-0000-4000-8000-000000000001';
const documents = () => loadWebsiteDocuments(api, orgId, siteId);
const prepare = async (known?: unknown[]) =>
  preparation.prepareWebsiteWorkspace(
    root,
    { userId, orgId, chatId },
    {
      website: { id: siteId, name: 'Harbor Bakery' },
      documents: known ?? (await documents()),
      connection: null,
      repositories: { siteId, api },
      indexWebsiteSkills: true,
    },
  );
const availability = createContextAvailabilityRequest({
  actor: () => userId,
  api: (...request) => api(...request),
  root: () => root,
  preparation,
});
const status = () => availability({ orgId, siteId, action: 'status' });
const read = (folder: string, path: string) => readFile(join(folder, path), 'utf8');
const central = '.trellane/context/trellane.md';

test('a reply gets a verified folder, and what the agent writes there is in the cloud', async () => {
  const known = await documents();
  const folder = await prepare(known);
  expect(folder).toContain('/conversations/');
  expect(await status()).toEqual({ pending: false, deferred: false });
  expect(await read(folder, 'trellane.md')).toContain(`(${central})`);
  const context = await read(folder, 'website-context.md');
  expect(context).toContain('"name": "Harbor Bakery"');
  expect(context.match(/\(cloud path /g)).toHaveLength(31);
  const model = await readdir(join(root, 'websites'));
  expect(await read(join(root, 'websites', model[0] ?? ''), central)).toContain('Harbor Bakery');

  await writeFile(join(folder, central), '# Harbor Bakery\n\nOpens at seven.\n');
  await writeFile(join(folder, '.trellane/context/suppliers.md'), 'Flour: the mill.\n');
  const changes: Parameters<Parameters<typeof syncWebsiteContext>[2]>[0][] = [];
  expect(await syncWebsiteContext(folder, known, (change) => changes.push(change))).toBe(2);
  const endpoint = `/api/workspaces/${orgId}/sites/${siteId}/repositories/context`;
  const copy = join(folder, '.trellane/context');
  expect(await saveContextRepository(copy, endpoint, api, changes)).toBe(2);

  const after = await documents();
  expect(after.find(({ path }) => path === 'trellane.md')?.content).toContain('Opens at seven.');
  expect(after.find(({ path }) => path === 'suppliers.md')?.title).toBe('suppliers');
  expect(await prepare(after)).toBe(folder);
  expect(await status()).toEqual({ pending: false, deferred: false });
  expect(await readdir(folder)).not.toContain('context-recovery.md');
  const git = (...args: string[]) => execFileSync('git', args, { cwd: copy, encoding: 'utf8' });
  expect(git('status', '--porcelain')).toBe('');
});

test('edits made while the cloud is slow come back, and none is lost to a newer one', async () => {
  const known = await documents();
  fault = (_method, path) =>
    path.includes('/repositories/') ? { kind: 'late', milliseconds: 6000 } : undefined;
  const first = await prepare(known);
  expect(first).toContain('/fallbacks/');
  expect(await status()).toEqual({ pending: true, deferred: false });
  await writeFile(join(first, central), 'Written while offline.');
  await writeFile(join(first, '.trellane/context/architecture.md'), 'Also mine.');

  fault = (_method, path) =>
    path.includes('/repositories/') ? { kind: 'status', status: 503 } : undefined;
  const second = await prepare(known);
  expect(second).not.toBe(first);
  expect(await read(second, central)).toBe('Written while offline.');

  fault = undefined;
  const place = { org: orgId, site: siteId };
  const theirs = known.find(({ path }) => path === 'architecture.md');
  await api(`/api/workspaces/${place.org}/sites/${place.site}/documents`, 'POST', {
    id: theirs?.id,
    revision: theirs?.revision,
    path: 'architecture.md',
    title: 'Architecture',
    content: 'Theirs.',
  });
  const folder = await prepare();
  expect(folder).toContain('/conversations/');
  expect(await read(folder, central)).toBe('Written while offline.');
  expect(await read(folder, '.trellane/context/architecture.md')).toBe('Theirs.');
  const notice = await read(folder, 'context-recovery.md');
  const kept = /preserved at (".*?")\./.exec(notice)?.[1];
  expect(await read(JSON.parse(kept ?? '""'), 'architecture.md')).toBe('Also mine.');
  expect((await read(folder, 'website-context.md')).match(/# Context recovery/g)).toHaveLength(1);

  await prepare();
  expect(await read(folder, 'context-recovery.md')).toBe(notice);
}, 30_000);

test('one byte between documents and repository, or a link for a folder, leads to a fallback', async () => {
  const known = await documents();
  const [first, ...others] = known;
  const changed = await cloud.database
    .selectFrom('documents')
    .select('content')
    .where('id', '=', first?.id ?? '')
    .executeTakeFirstOrThrow();
  expect(await prepare([{ ...first, content: `${changed.content} ` }, ...others])).toContain(
    '/fallbacks/',
  );
  const folder = await prepare(known);
  expect(folder).toContain('/conversations/');
  await rm(join(folder, '.trellane/skills'), { recursive: true });
  await symlink(tmpdir(), join(folder, '.trellane/skills'));
  expect(await prepare(known)).toContain('/fallbacks/');
});

test('Later stays until the context is there; the update works in one folder', async () => {
  const ask = (action: 'refresh' | 'later') => availability({ orgId, siteId, action });
  expect(await ask('later')).toEqual({ pending: true, deferred: true });
  fault = (_method, path) =>
    path.includes('/repositories/') ? { kind: 'status', status: 503 } : undefined;
  expect(await ask('refresh')).toEqual({ pending: true, deferred: true });
  fault = undefined;
  expect(await ask('refresh')).toEqual({ pending: false, deferred: false });
  await ask('refresh');
  expect(await readdir(join(root, 'conversations'))).toHaveLength(1);
});

test('a General conversation knows the workspace, and its folder holds the shared notes', async () => {
  const folder = await preparation.prepareWebsiteWorkspace(
    root,
    { userId, orgId, chatId },
    { website: null, documents: [], connection: null, repositories: { siteId: null, api } },
  );
  expect(folder).toContain('/conversations/');
  const general = await read(folder, 'general-context.md');
  expect(general).toContain('"kind": "hosting"');
  expect(general).toContain('Workspace context: .trellane/context/');
});
