import { execFileSync } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import fs, {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  renameSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import {
  contextTemplateRequests,
  documentRequests,
  MOST_OBJECTS,
  skillRequests,
  websiteRepositoryRequests as website,
  workspaceRepositoryRequests as workspace,
  workspaceRequests,
} from '../../shared/cloud/index.ts';
import { type Person, startTestCloud, type TestCloud } from '../test-cloud.ts';

const gitFolder = mkdtempSync(join(tmpdir(), 'git-'));
let cloud: TestCloud;
let owner: Person;
let guest: Person;
let place: { org: string; site: string };
const kind = 'context';

beforeAll(async () => {
  cloud = await startTestCloud({ gitFolder });
  owner = await cloud.person('owner@example.org');
  guest = await cloud.person('guest@example.org');
  const { id: org } = await owner.ask(workspaceRequests.create, { body: { name: 'Studio' } });
  const { database } = cloud;
  const insertHosting = database
    .insertInto('hostings')
    .values({ workspace_id: org, name: 'Server', provider: 'manual' });
  const { id: hosting_id } = await insertHosting.returning('id').executeTakeFirstOrThrow();
  const insertSite = database.insertInto('websites').values({
    workspace_id: org,
    hosting_id,
    name: 'Old $& Mill',
    url: 'https://mill.example',
  });
  const { id: site } = await insertSite.returning('id').executeTakeFirstOrThrow();
  place = { org, site };
  const grant = { workspace_id: org, user_id: guest.user.id, site_id: site };
  await database
    .insertInto('resource_grants')
    .values({ ...grant, access: 'view' })
    .execute();
});
afterAll(() => cloud.close());

const save = (expectedHead: string | null, files: { path: string; text: string }[]) => ({
  expectedHead,
  operationId: randomUUID(),
  message: 'Save context from conversation',
  files: files.map(({ text, ...file }) => ({
    ...file,
    executable: false,
    data: Buffer.from(text).toString('base64'),
  })),
});

test('a website starts with its template, the same in documents and repository', async () => {
  const [documents, snapshot] = await Promise.all([
    owner.ask(documentRequests.list, place),
    owner.ask(website.snapshot, { ...place, kind, query: {} }),
  ]);
  expect(documents).toHaveLength(31);
  expect(snapshot.files).toHaveLength(31);
  expect(documents.some(({ customized }) => customized)).toBe(false);
  const central = documents.find(({ path }) => path === 'trellane.md');
  expect(central?.content).toContain('Old $& Mill');
  for (const { path, content } of documents) {
    const query = { path };
    const file = await owner.ask(website.file, { ...place, kind, query });
    expect(Buffer.from(file.data, 'base64').toString()).toBe(content);
  }
  const skills = await owner.ask(website.snapshot, { ...place, kind: 'skills', query: {} });
  expect(skills.files.map(({ path }) => path)).toEqual(['website-context/SKILL.md']);
  const folder = join(gitFolder, `${snapshot.repositoryId}.git`);
  const git = (...args: string[]) => execFileSync('git', ['--git-dir', folder, ...args]).toString();
  // Two first readers may each have made a commit, of which one has become the repository's.
  expect(git('fsck', '--strict', '--no-dangling')).toBe('');
  expect(git('rev-parse', 'main').trim()).toBe(snapshot.head);
});

test('one save changes file and document; the same save again changes nothing', async () => {
  const { head } = await owner.ask(website.snapshot, { ...place, kind, query: {} });
  const body = save(head, [
    { path: 'trellane.md', text: 'new text' },
    { path: 'notes/new.md', text: '# N' },
    { path: 'notes/data.csv', text: 'a,b' },
  ]);
  const first = await owner.ask(website.save, { ...place, kind, body });
  expect(await owner.ask(website.save, { ...place, kind, body })).toEqual(first);
  const stale = { ...body, operationId: randomUUID() };
  expect(await owner.send(website.save, { ...place, kind, body: stale })).toMatchObject({
    status: 409,
    code: 'revision_conflict',
  });

  const documents = await owner.ask(documentRequests.list, place);
  const central = documents.find(({ path }) => path === 'trellane.md');
  expect(central).toMatchObject({ content: 'new text', revision: 2 });
  expect(documents.find(({ path }) => path === 'notes/new.md')?.title).toBe('new');
  expect(documents).toHaveLength(32);

  const moved = { id: central?.id, revision: 2, path: 'central.md', text: 'new text' };
  await owner.ask(website.save, { ...place, kind, body: save(first.head, [moved]) });
  const after = await owner.ask(documentRequests.list, place);
  expect(after.find(({ id }) => id === central?.id)).toMatchObject({
    path: 'central.md',
    aliases: ['trellane.md'],
  });
  const { head: movedHead, files } = await owner.ask(website.snapshot, {
    ...place,
    kind,
    query: {},
  });
  expect(files.some(({ path }) => path === 'trellane.md')).toBe(false);

  const next = save(movedHead, [{ path: 'trellane.md', text: 'another one' }]);
  await owner.ask(website.save, { ...place, kind, body: next });
  const entries = (await owner.ask(documentRequests.list, place)).filter(
    ({ path, aliases }) => path === 'trellane.md' || aliases.includes('trellane.md'),
  );
  expect(entries.map(({ content }) => content)).toEqual(['another one']);
  const history = await owner.ask(website.history, { ...place, kind, query: {} });
  expect(history.map(({ actor_id }) => actor_id)).toEqual([
    owner.user.id,
    owner.user.id,
    owner.user.id,
    'trellane',
  ]);
});

test.each([
  ['a name that leaves the folder', '../x.md', 'text', 400],
  ['a device name', 'con.md', 'text', 400],
  ['a name too long for a disk', `${'a'.repeat(201)}.md`, 'text', 400],
  ['a path too long for a disk', `${'folder/'.repeat(80)}x.md`, 'text', 400],
  ['a name that differs by case', 'Central.md', 'text', 409],
  ['a file where a folder is', 'notes', 'text', 409],
  ['a document that is no text', 'binary.md', '\0', 400],
])('a save with %s is refused whole', async (_case, path, text, status) => {
  const { head } = await owner.ask(website.snapshot, { ...place, kind, query: {} });
  const body = save(head, [
    { path: 'fine.txt', text: 'x' },
    { path, text },
  ]);
  expect(await owner.send(website.save, { ...place, kind, body })).toMatchObject({ status });
  const after = await owner.ask(website.snapshot, { ...place, kind, query: {} });
  expect(after.head).toBe(head);
});

test('whoever only sees a website reads its context and writes none; the shared notes stay closed', async () => {
  const { head } = await guest.ask(website.snapshot, { ...place, kind, query: {} });
  const body = save(head, [{ path: 'x.md', text: 'x' }]);
  expect(await guest.send(website.save, { ...place, kind, body })).toMatchObject({ status: 403 });
  const { org } = place;
  expect(await guest.send(workspace.snapshot, { org, kind, query: {} })).toMatchObject({
    status: 404,
  });
  expect(await owner.ask(workspace.snapshot, { org, kind, query: {} })).toMatchObject({
    head: null,
    files: [],
  });
  const stranger = await cloud.person('stranger@example.org');
  expect(await stranger.send(documentRequests.list, place)).toMatchObject({ status: 404 });
  expect(await guest.ask(skillRequests.ofWebsite, place)).toMatchObject({ bindings: [] });
});

test('people who save different documents at the same moment do not disturb each other', async () => {
  const paths = ['one.md', 'two.md', 'three.md', 'four.md'];
  const bodies = paths.map((path) => ({ path, title: path, content: path }));
  await Promise.all(bodies.map((body) => owner.ask(documentRequests.save, { ...place, body })));
  const documents = await owner.ask(documentRequests.list, place);
  expect(documents.map(({ path }) => path)).toEqual(expect.arrayContaining(paths));

  const { id, revision } = documents.find(({ path }) => path === 'one.md') ?? {};
  const edit = { id, revision, path: 'one.md', title: 'One', content: '' };
  const edits = ['mine', 'theirs'].map((content) =>
    owner.send(documentRequests.save, { ...place, body: { ...edit, content } }),
  );
  const statuses = (await Promise.all(edits)).map(({ status }) => status);
  expect(statuses.sort()).toEqual([200, 409]);
});

test('a new document is made once, with what was typed after its answer was lost', async () => {
  const requestId = randomUUID();
  const save = (body: object) =>
    owner.ask(documentRequests.save, {
      ...place,
      body: { path: 'lost.md', title: 'Lost', content: 'First', requestId, ...body },
    });
  await save({});
  expect(await save({})).toMatchObject({ id: requestId, revision: 1 });
  expect(await save({ path: 'found.md', content: 'Second' })).toMatchObject({ id: requestId });
  const documents = await owner.ask(documentRequests.list, place);
  expect(documents.filter(({ path }) => ['lost.md', 'found.md'].includes(path))).toMatchObject([
    { id: requestId, content: 'Second' },
  ]);
});

test('an upgrade adds to documents, however others have moved or lengthened them meanwhile', async () => {
  const documents = () => owner.ask(documentRequests.list, place);
  const plan = await owner.ask(contextTemplateRequests.plan, place);
  const source = ['central.md'];
  const body = {
    summary: 'More facts',
    reviews: [],
    changes: [{ path: 'central.md', content: 'An addition.', sources: source }],
    expectedHead: plan.expectedHead,
    operationId: randomUUID(),
    targetSha256: plan.target.sha256,
  };
  const { id, revision, title } =
    (await documents()).find(({ path }) => path === 'central.md') ?? {};
  const content = 'Longer. '.repeat(13_000);
  const moved = { id, revision, title: `${title}`, path: 'moved/central.md', content };
  await owner.ask(documentRequests.save, { ...place, body: moved });
  await owner.ask(contextTemplateRequests.apply, { ...place, body });
  await owner.ask(contextTemplateRequests.apply, { ...place, body });
  expect((await documents()).filter(({ path }) => path.endsWith('central.md'))).toMatchObject([
    { id, path: moved.path, content: `${content}\n\nAn addition.\n` },
  ]);
});

test('an upgrade can compare the new template with the one that the website follows', async () => {
  const plan = () => owner.ask(contextTemplateRequests.plan, place);
  // What a later version of the service finds of this one.
  const { previous, target } = await plan();
  const unchanged = target.documents.map(({ path }) => path);
  expect(previous).toEqual({ version: target.version, documents: [], unchanged });
  const { database } = cloud;
  const follow = (template_version: string) =>
    database.updateTable('repositories').set({ template_version }).execute();
  const files = [{ path: '.trellane/context/ux.md', text: '# {{name}}\n' }];
  await database
    .insertInto('website_templates')
    .values({ version: '0.8.0', files: JSON.stringify(files) })
    .execute();
  await follow('0.8.0');
  const documents = [{ path: 'ux.md', content: '# Old $& Mill\n' }];
  expect((await plan()).previous).toEqual({ version: '0.8.0', documents, unchanged: [] });
  await follow('0.7.0');
  expect((await plan()).previous).toEqual({ version: '0.7.0' });
  await follow(target.version);
});

test('reading or saving one file leaves all others unread, in older versions too', async () => {
  const snapshot = () => owner.ask(website.snapshot, { ...place, kind, query: {} });
  const { head: commit } = await snapshot();
  const body = save(commit, [{ path: 'notes/new.md', text: 'newer' }]);
  const reading = vi.spyOn(fs, 'readFileSync');
  syncBuiltinESMExports();
  onTestFinished(() => {
    reading.mockRestore();
    syncBuiltinESMExports();
  });
  await owner.ask(website.save, { ...place, kind, body });
  const query = { path: 'notes/new.md', commit: `${commit}` };
  const { data, bytes } = await owner.ask(website.file, { ...place, kind, query });
  expect([`${Buffer.from(data, 'base64')}`, bytes]).toEqual(['# N', 3]);
  // The commit, two folders and the file.
  expect(reading.mock.calls.filter(([file]) => `${file}`.startsWith(gitFolder))).toHaveLength(4);
});

test('the revision of a studied website follows its context', async () => {
  const { database } = cloud;
  const revisionAfterSave = async () => {
    const { head } = await owner.ask(website.snapshot, { ...place, kind, query: {} });
    const body = save(head, [{ path: 'seen.md', text: randomUUID() }]);
    const saved = await owner.ask(website.save, { ...place, kind, body });
    const site = database.selectFrom('websites').select('study_revision');
    const { study_revision } = await site.where('id', '=', place.site).executeTakeFirstOrThrow();
    return { study_revision, head: saved.head };
  };
  expect((await revisionAfterSave()).study_revision).toBeNull();
  const studied = database.updateTable('websites').set({ study_revision: 'first' });
  await studied.where('id', '=', place.site).execute();
  const { study_revision, head } = await revisionAfterSave();
  expect(study_revision).toBe(head);
});

test('a history that no computer could load any more is not begun', async () => {
  const { head, repositoryId } = await owner.ask(website.snapshot, { ...place, kind, query: {} });
  const full = join(gitFolder, `${repositoryId}.git`, 'objects/full');
  mkdirSync(full);
  for (let count = 0; count < 1000; count++) writeFileSync(join(full, `${count}`), '');
  // The same thousand, found in a hundred folders.
  const others = Array.from({ length: MOST_OBJECTS / 1000 - 1 }, (_, count) => `${full}${count}`);
  for (const other of others) symlinkSync(full, other, 'junction');
  const saved = cloud.database.updateTable('repositories').where('id', '=', `${repositoryId}`);
  await saved.set({ objects: MOST_OBJECTS }).execute();
  const body = save(head, [{ path: 'one-more.md', text: 'x' }]);
  expect(await owner.send(website.save, { ...place, kind, body })).toMatchObject({ status: 413 });
  for (const folder of [...others, full]) rmSync(folder, { recursive: true });
  await owner.ask(website.save, { ...place, kind, body });
});

test('a missing Git folder is named at the start, which ends only where the whole storage is missing', async () => {
  const { database } = cloud;
  const { tidyGitFolders } = await import('./tidy.ts');
  const log = vi.spyOn(console, 'error').mockReturnValue();
  const aside = mkdtempSync(join(tmpdir(), 'aside-'));
  const rows = await database
    .selectFrom('repositories')
    .select('id')
    .where('head', 'is not', null)
    .execute();
  const [lost, ...others] = rows.map(({ id }) => `${id}.git`);
  const move = (name = '') => renameSync(join(gitFolder, name), join(aside, name));
  move(lost);
  await tidyGitFolders({ database, gitFolder });
  expect(log).toHaveBeenCalledExactlyOnceWith(expect.stringMatching(`(Mill|Studio).*${lost}`));
  const moved = rows.find(({ id }) => `${id}.git` === lost);
  const { head, kind: lostKind } = await database
    .selectFrom('repositories')
    .select(['head', 'kind'])
    .where('id', '=', moved?.id ?? '')
    .executeTakeFirstOrThrow();
  const saving = { ...place, kind: lostKind, body: save(head, [{ path: 'new.md', text: 'x' }]) };
  expect(await owner.send(website.save, saving)).toMatchObject({ status: 409 });
  for (const name of others) move(name);
  await expect(tidyGitFolders({ database, gitFolder })).rejects.toThrow(
    /^None of the repositories/,
  );
  for (const { id } of rows) renameSync(join(aside, `${id}.git`), join(gitFolder, `${id}.git`));
  log.mockRestore();
});

test('a removed website takes its Git folders along at the next start', async () => {
  await cloud.database.deleteFrom('websites').where('id', '=', place.site).execute();
  const { openRepository } = await import('./repositories.ts');
  const { tidyGitFolders } = await import('./tidy.ts');
  const { database } = cloud;
  // Somebody read it at that moment.
  const reading = openRepository(
    { database, gitFolder },
    { workspaceId: place.org, siteId: place.site, kind },
  );
  await expect(reading).rejects.toMatchObject({ status: 404 });
  // Another instance of the service may just be making a new one.
  const folders = readdirSync(gitFolder);
  await tidyGitFolders({ database, gitFolder });
  expect(readdirSync(gitFolder)).toEqual(folders);
  for (const name of folders) utimesSync(join(gitFolder, name), 0, 0);
  await tidyGitFolders({ database, gitFolder });
  expect(readdirSync(gitFolder)).toHaveLength(1);
});
