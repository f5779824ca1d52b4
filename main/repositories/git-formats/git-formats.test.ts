/*
 * Pins down what the readers of Git's formats accept and refuse, from names and single objects to
 * whole packs and the index of a working copy. The object cases are built in memory by small
 * helpers. The later ones run the real `git` and hold the results against what it wrote itself.
 * `beforeEach` puts a new repository with two files and one commit into `root`, so no test sees
 * the changes of another.
 */
import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { mkdtemp, readdir, readFile, utimes, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { safeName } from '../../../shared/git/index.ts';
import {
  commitLinks,
  decode,
  entriesOnDisk,
  gitIndexFingerprint,
  indexPack,
  inIndex,
  packIndex,
  readPack,
  treeEntries,
} from './index.ts';

/**
 * Gives the two arguments of `decode`: the bytes in stored form and their SHA-1. The id is taken
 * after `length` is put in, so a wrong length still has a matching id and gets as far as the
 * header check.
 */
const stored = (type: string, body: Buffer | string, length = Buffer.byteLength(body)) => {
  const data = Buffer.concat([Buffer.from(`${type} ${length}\0`), Buffer.from(body)]);
  return [data, createHash('sha1').update(data).digest('hex')] as const;
};
/**
 * The id in a tree is 20 raw bytes, not hex; here each byte is 7, which `id` spells out as hex.
 */
const treeEntry = (mode: string, name: string) =>
  Buffer.concat([Buffer.from(`${mode} ${name}\0`), Buffer.alloc(20, 7)]);
const id = '07'.repeat(20);

test.each([
  ['notes.md', true],
  ['_site 2.0-x.txt', true],
  ['.gitignore', true],
  ['.env', false],
  ['a/b', false],
  ['notes.', false],
  ['notes ', false],
  ['CON', false],
  ['com1.txt', false],
  ['console', true],
])('name %j is safe: %s', (name, safe) => expect(safeName(name)).toBe(safe));

test('reads what an object refers to', () => {
  const tree = Buffer.concat([treeEntry('40000', 'docs'), treeEntry('100755', '.gitignore')]);
  expect(decode(...stored('tree', tree))).toEqual({ type: 'tree', refs: [id, id] });
  // The last line begins with "parent " too, but stands after the blank line, in the message, and
  // must not count as a reference.
  const commit = `tree ${id}\nparent ${'08'.repeat(20)}\nauthor A\n\nparent of all`;
  expect(decode(...stored('commit', commit)).refs).toEqual([id, '08'.repeat(20)]);
  expect(decode(...stored('blob', 'text'))).toEqual({ type: 'blob', refs: [] });
});

/**
 * Two different names to Git, but a single file on a disk that ignores case.
 */
const twoCases = Buffer.concat([
  treeEntry('100644', 'Readme.md'),
  treeEntry('100644', 'README.md'),
]);
// Only the first case has an id that does not match. The second is refused for its size though its
// id is right, and the rest pass both checks and fail at the header or the body. "No name" lacks
// the space after the mode; "half an id" ends one byte early.
test.each([
  ['another id', [stored('blob', 'a')[0], id], 'Repository object failed verification.'],
  ['too many bytes', stored('blob', Buffer.alloc(8_001_000)), 'Repository object failed verif'],
  ['a short body', stored('blob', 'four', 5), 'Invalid repository object header.'],
  ['a tag', stored('tag', 'x'), 'Invalid repository object header.'],
  ['no tree', stored('commit', `parent ${id}\n`), 'Repository commit has no tree.'],
  ['a link', stored('tree', treeEntry('120000', 'x')), 'Unsafe repository tree.'],
  ['a submodule', stored('tree', treeEntry('160000', 'x')), 'Unsafe repository tree.'],
  ['a way out', stored('tree', treeEntry('100644', '..')), 'Unsafe repository tree.'],
  ['names that differ by case', stored('tree', twoCases), 'Unsafe repository tree.'],
  ['no name', stored('tree', Buffer.concat([Buffer.from('40000x\0'), Buffer.alloc(20)])), 'Unsafe'],
  ['half an id', stored('tree', treeEntry('100644', 'x').subarray(0, -1)), 'Unsafe repository'],
] as const)('refuses an object with %s', (_case, [data, expected], sentence) => {
  expect(() => decode(data, expected)).toThrow(sentence);
});

let root: string;
/**
 * Name and address go with each call, so commits work on a machine where Git has no user set up.
 * `root` is read at the time of the call, after `beforeEach` has set it.
 */
const git = (...args: string[]) =>
  execFileSync('git', ['-c', 'user.name=A', '-c', 'user.email=a@example.org', ...args], {
    cwd: root,
  });
beforeEach(async () => {
  root = await mkdtemp(join(tmpdir(), 'git-'));
  git('init', '-q', '-b', 'main');
  await writeFile(join(root, 'a.txt'), 'one');
  await writeFile(join(root, 'b.txt'), 'two');
  git('add', '.');
  git('commit', '-qm', 'First');
});

test('a pack made by Git is whole, and a changed one is not', async () => {
  // New objects lie loose, each in its own file; `gc` gathers them into the pack and index that
  // are read below.
  git('gc', '-q');
  const folder = join(root, '.git/objects/pack');
  const files = await readdir(folder);
  const file = (ending: string) => join(folder, files.find((name) => name.endsWith(ending)) ?? '');
  const pack = await readPack(file('.pack'));
  const index = packIndex(await readFile(file('.idx')), pack);
  const head = git('rev-parse', 'HEAD').toString().trim();
  expect(inIndex(index, Buffer.from(head, 'hex'))).toBe(true);
  expect(inIndex(index, Buffer.alloc(20, 7))).toBe(false);

  const links = commitLinks(git('cat-file', 'commit', 'HEAD'));
  expect(links?.parents).toEqual([]);
  expect(treeEntries(git('cat-file', 'tree', `${links?.tree}`))).toMatchObject([
    { mode: '100644', name: 'a.txt' },
    { mode: '100644', name: 'b.txt' },
  ]);

  // The index itself stays whole here. It is refused because its pack checksum or its count, 4 for
  // one commit, one tree and two blobs, is not that of the pack.
  const other = { ...pack, checksum: Buffer.alloc(20) };
  const bytes = await readFile(file('.idx'));
  expect(() => packIndex(bytes, other)).toThrow('did not complete');
  expect(() => packIndex(bytes, { ...pack, count: 9 })).toThrow('did not complete');
  const cut = join(root, 'cut.pack');
  // Without three bytes, the last 20 are no longer the digest of what stands before them.
  await writeFile(cut, (await readFile(file('.pack'))).subarray(0, -3));
  await expect(readPack(cut)).rejects.toThrow('did not complete');
  // Counts a.txt, b.txt and the cut.pack written above; `.git` is left out.
  expect(await entriesOnDisk(root)).toBe(3);
});

test('a pack that has come gets the same index as from Git itself', async () => {
  const { signal } = new AbortController();
  const lines = Array.from({ length: 3000 }, (_, line) => `Line ${line}\n`);
  for (const change of ['one', 'two', 'three']) {
    lines.splice(lines.length / 3, 1, `${change}\n`);
    await writeFile(join(root, 'long.txt'), lines.join(''));
    git('add', '.');
    git('commit', '-qm', change);
  }
  // A tag with a message is an object of its own, so the pack holds all four types.
  git('tag', '-m', 'Named', 'named');
  // By default the changes name their base by id; with the option, by its distance back in the
  // pack. Both ways must be read.
  for (const changes of [[], ['--delta-base-offset']]) {
    const order = ['pack-objects', '--all', '--revs', '--stdout', '-q', ...changes];
    const pack = execFileSync('git', order, { cwd: root, input: '' });
    const file = join(root, 'sent.pack');
    await writeFile(file, pack);
    git('index-pack', file);
    expect(await indexPack(pack, signal)).toEqual(await readFile(join(root, 'sent.idx')));
    // Takes away the 20 bytes of the closing sum and 10 more of the last object. No sentence is
    // expected, as zlib may throw first.
    await expect(indexPack(pack.subarray(0, -30), signal)).rejects.toThrow();
  }
});

test('the fingerprint sees what is staged, not when or by whom', async () => {
  const before = await gitIndexFingerprint(root);
  await utimes(join(root, 'a.txt'), 1, 1);
  // Writes the new file time into the index; without this step the index would not have changed at
  // all.
  git('update-index', '--refresh');
  expect(await gitIndexFingerprint(root)).toBe(before);
  await writeFile(join(root, 'a.txt'), 'changed');
  // The edit is on disk only; it counts once `git add` has put the new blob's id into the index.
  expect(await gitIndexFingerprint(root)).toBe(before);
  git('add', 'a.txt');
  expect(await gitIndexFingerprint(root)).not.toBe(before);
});

test('an index is read also where only a part of the files is checked out', async () => {
  const before = await gitIndexFingerprint(root);
  git('sparse-checkout', 'set', '--no-cone', 'a.txt');
  // b.txt has left the folder but is still staged, so the fingerprint must stay as it was.
  expect(await readdir(root)).toEqual(['.git', 'a.txt']);
  expect(await gitIndexFingerprint(root)).toBe(before);
});

test('an unmerged or damaged index has no fingerprint', async () => {
  git('checkout', '-qb', 'other');
  await writeFile(join(root, 'a.txt'), 'theirs');
  git('commit', '-qam', 'Theirs');
  git('checkout', '-q', 'main');
  await writeFile(join(root, 'a.txt'), 'ours');
  git('commit', '-qam', 'Ours');
  // Both branches changed a.txt, so Git exits with an error and leaves several versions of it in
  // the index.
  expect(() => git('merge', '-q', 'other')).toThrow();
  const refused = 'The local Git index is unsupported, changed or unmerged.';
  await expect(gitIndexFingerprint(root)).rejects.toThrow(refused);
  // Makes the index readable again, so that the next refusal comes from the damage alone.
  git('merge', '--abort');
  const file = join(root, '.git/index');
  const data = await readFile(file);
  // Flips one bit within the first entry, which begins at byte 12. The fingerprint takes nothing
  // from this place, so it is the index's own checksum that gives the damage away.
  data.writeUInt8(data.readUInt8(30) ^ 1, 30);
  await writeFile(file, data);
  await expect(gitIndexFingerprint(root)).rejects.toThrow(refused);
});
