/*
 * Checks the local Git copies of a website's context: reading them offline, saving edits made in
 * the folder, repairing damage, and keeping them apart per person. Requests go through one helper
 * to the repositories' handler, which talks to an example cloud whose next answers a test can
 * replace with failures. Each test gets a new folder, account and set of repositories, but the
 * cloud and the list of edits set aside are shared, so documents changed by one test stay changed
 * for the next.
 */
import {
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import type { Account } from '../main/account/session/index.ts';
import type { SetAsideEdits } from '../main/repositories/context/index.ts';
import {
  createLocalRepositories,
  type LocalRepositories,
} from '../main/repositories/mirrors/index.ts';
import { placeOf } from '../main/repositories/mirrors/place.ts';
import { signedIn } from '../main/test-session.ts';
import type { LocalRepositoryRequest, LocalRepositoryStatus } from '../shared/bridge/index.ts';
import type { CloudDocument, RepositorySnapshot } from '../shared/cloud/index.ts';
import { type ExampleWebsite, openExampleWebsite } from './support/example-website.ts';

let example: ExampleWebsite;
beforeAll(async () => {
  example = await openExampleWebsite();
});
afterAll(() => example.cloud.close());

let root: string;
let account: Account;
let repositories: LocalRepositories;
/**
 * Not emptied between tests. Since toMatchObject also compares an array's length, a test that
 * expects one entry needs the list empty before.
 */
const setAside: SetAsideEdits[] = [];
/**
 * Takes the root and account of the moment, so a second call within a test acts as a restart over
 * the same files.
 */
const open = () =>
  createLocalRepositories({
    root,
    session: account.session,
    openFolder: async () => {},
    onSetAside: (_owner, edits) => setAside.push(edits),
  });
beforeEach(() => {
  // A failure set by the test before would otherwise reach this one.
  example.faults.next = undefined;
  // The last part of the path doesn't exist yet, so the repositories start without a folder of
  // their own.
  root = join(mkdtempSync(join(tmpdir(), 'mirrors-')), 'repositories');
  ({ account } = signedIn(example.api, example.userId));
  repositories = open();
});

/**
 * The answer's type is merely claimed by the caller; nothing checks it at run time.
 */
const ask = <Answer>(action: LocalRepositoryRequest['action'], more = {}) => {
  const { orgId, siteId } = example;
  const scope = { orgId, siteId, kind: 'context' };
  return repositories.handle({ scope, action, ...more }) as Promise<Answer>;
};
const status = () => ask<LocalRepositoryStatus>('status');
/**
 * Without a commit the key is left out altogether, which asks for the file as it is now.
 */
const text = async (path: string, commit?: string) => {
  const { data } = await ask<{ data: string }>('file', { path, ...(commit && { commit }) });
  return Buffer.from(data, 'base64').toString();
};

test('a website’s context is read from this computer, also offline and after a restart', async () => {
  // The first status answers before there is a copy; the snapshot below waits until there is one.
  expect(await status()).toMatchObject({ state: 'syncing', snapshot: null });
  const { files } = await ask<RepositorySnapshot>('snapshot');
  const path = files.find((file) => file.path.endsWith('.md'))?.path ?? '';
  const before = await text(path);
  const documents = await ask<{ path: string; content: string }[]>('documents');
  expect(documents.find((document) => document.path === path)?.content).toBe(before);

  // Edited in the copy itself, as in an editor.
  const { folder } = await status();
  writeFileSync(join(folder, path), `${before}\nMore.\n`);
  await ask('refresh');
  expect(await text(path)).toBe(`${before}\nMore.\n`);
  const history = await ask<{ oid: string; parent: string }[]>('history');
  expect(history.length).toBeGreaterThan(1);
  // The newest commit comes first, so its parent still has the text from before the edit.
  expect(await text(path, history[0]?.parent)).toBe(before);
  // The commit given is itself part of the answer: of three commits, asking from the second gives
  // two.
  expect(await ask<unknown[]>('history', { before: history[0]?.parent })).toHaveLength(
    history.length - 1,
  );

  // Every request to the cloud fails from here on, so the text can only come from the disk.
  example.faults.next = () => ({ kind: 'status', status: 503 });
  repositories = open();
  expect(await text(path)).toBe(`${before}\nMore.\n`);
});

test('a copy whose folder was deleted comes back, and nobody reads of commits until then', async () => {
  const { files } = await ask<RepositorySnapshot>('snapshot');
  const path = files.find((file) => file.path.endsWith('.md'))?.path ?? '';
  const before = await text(path);
  const { folder } = await status();
  rmSync(folder, { recursive: true });
  // With the cloud out of reach the copy can't be made anew, and the person reads a plain sentence
  // instead of an error from Git.
  example.faults.next = () => ({ kind: 'status', status: 503 });
  await expect(text(path)).rejects.toThrow('The local copy was moved or deleted.');
  example.faults.next = undefined;
  expect(await text(path)).toBe(before);
});

test('what a disk has damaged of a copy’s history is fetched again', async () => {
  const { files } = await ask<RepositorySnapshot>('snapshot');
  const { path = '', oid = '' } = files.find((file) => file.path.endsWith('.md')) ?? {};
  const before = await text(path);
  const { folder } = await status();
  // Git keeps a loose object in a folder named by the first two digits of its id, in a file named
  // by the rest: “ab12…” is at “ab/12…”.
  const object = join(folder, '.git/objects', oid.slice(0, 2), oid.slice(2));
  // Git makes its object files read-only, so the file is removed first and not written over.
  rmSync(object);
  writeFileSync(object, Buffer.alloc(100));
  expect(await text(path)).toBe(before);
});

test('a file that can’t be saved holds nothing up, and is named', async () => {
  await ask('snapshot');
  const { folder } = await status();
  writeFileSync(join(folder, 'crème.txt'), 'Vanilla.');
  // Has the same text under another name, to show that it is saved although its neighbour can't
  // be.
  writeFileSync(join(folder, 'vanilla.txt'), 'Vanilla.');
  const { state, detail } = await ask<LocalRepositoryStatus>('refresh');
  expect({ state, detail }).toEqual({
    state: 'attention',
    detail: expect.stringContaining('crème.txt'),
  });
  expect(await text('vanilla.txt')).toBe('Vanilla.');
});

test('a file that others have changed too is joined, or named with the text that was written here', async () => {
  await ask('snapshot');
  const { folder } = await status();
  const { orgId, siteId } = example;
  const documents = await ask<{ id: string; revision: number; path: string }[]>('documents');
  const { id, revision } = documents.find(({ path }) => path === 'design.md') ?? {};
  const theirs = { id, revision, path: 'design.md', title: 'Design', content: 'Theirs.' };
  // Their text is saved on the current revision, so it is accepted, and the edit written below
  // rests on a revision that is already old.
  await example.api(`/api/workspaces/${orgId}/sites/${siteId}/documents`, 'POST', theirs);
  writeFileSync(join(folder, 'design.md'), 'Mine.');
  await ask('refresh');
  // The cloud's text wins in the copy, and the one written here is kept in a folder of its own, so
  // neither is lost.
  expect(await text('design.md')).toBe('Theirs.');
  expect(setAside).toMatchObject([{ paths: ['design.md'] }]);
  expect(readFileSync(join(setAside[0]?.folder ?? '', 'design.md'), 'utf8')).toBe('Mine.');
});

test('an edit of a text that somebody saves anew while it is read does not undo theirs', async () => {
  const { orgId, siteId, api } = example;
  const path = `/api/workspaces/${orgId}/sites/${siteId}/documents`;
  const known = (await api(path)) as CloudDocument[];
  const { id, title, revision } = known.find((document) => document.path === 'ux.md') ?? {};
  const save = (content: string, read: number | undefined) =>
    api(path, 'POST', { id, title, path: 'ux.md', content, revision: read });
  let isSaved = false;
  // Stands between the repositories and the cloud, and saves another text just before the first
  // request for the documents goes through. That save uses the plain api, so it doesn't come back
  // here.
  ({ account } = signedIn(async (asked, method, body) => {
    if (asked === path && !isSaved) await save('Theirs.', revision);
    isSaved ||= asked === path;
    return api(asked, method, body);
  }, example.userId));
  repositories = open();
  const documents = await ask<CloudDocument[]>('documents');
  const read = documents.find((document) => document.id === id);
  expect(read?.content).not.toBe('Theirs.');
  // The text read is the old one, so the revision that came with it has to be old too. With the
  // new revision this save would be accepted and overwrite theirs.
  await expect(save('Mine.', read?.revision)).rejects.toThrow('changed elsewhere');
});

test('whoever may only read goes on reading, and hears why their edit is not saved', async () => {
  await ask('snapshot');
  const { folder } = await status();
  writeFileSync(join(folder, 'prices.md'), 'By the hour.');
  // Only saving is refused; requests with other methods are answered as usual, as for a person who
  // may read.
  example.faults.next = (method) =>
    method === 'POST' ? { kind: 'status', status: 403, error: 'You may only read.' } : undefined;
  // An earlier test has left its entry here, and the comparison below expects exactly one.
  setAside.length = 0;
  expect(await ask('refresh')).toMatchObject({ state: 'ready' });
  // No path is named, and the server's own words are passed on as the reason.
  expect(setAside).toMatchObject([{ paths: [], refusal: 'You may only read.' }]);
});

test('a refused repository shows nothing until a refresh is let in', async () => {
  await ask('snapshot');
  example.faults.next = () => ({ kind: 'status', status: 403, error: 'Forbidden' });
  expect(await ask('refresh')).toMatchObject({ state: 'blocked', snapshot: null });
  await expect(ask('snapshot')).rejects.toThrow('context repository');
  example.faults.next = undefined;
  // Asking for the status doesn't lift the block, though the cloud would answer again; that takes
  // a refresh.
  expect(await status()).toMatchObject({ state: 'blocked' });
  expect(await ask('refresh')).toMatchObject({ state: 'ready', detail: 'Synced with Trellane' });
});

test('the next person gets nothing of it, and a link is never followed', async () => {
  await ask('snapshot');
  const first = (await status()).folder;
  account.leave();
  await expect(status()).rejects.toThrow('Sign in to access your local repositories.');
  account.confirm('somebody-else', 'another');
  expect((await status()).folder).not.toBe(first);

  account.confirm('third-person', 'third');
  const elsewhere = mkdtempSync(join(tmpdir(), 'elsewhere-'));
  const { orgId, siteId } = example;
  const third = { origin: 'https://cloud.example', userId: 'third-person' };
  // Works out the folder that the third person's copy would get, so that a link can be put there
  // before the copy is first made.
  const { key } = placeOf(root, third, { orgId, siteId, kind: 'context' });
  symlinkSync(elsewhere, join(root, key));
  await expect(status()).rejects.toThrow('linked repository path');
  // The refusal has to come before anything is written through the link.
  expect(readdirSync(elsewhere)).toEqual([]);
});
