import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { git, gitWith, prepareFolder } from './git.ts';
import { repositoryIn } from './repository.ts';

/** An empty repository. */
async function newRepository() {
  const folder = mkdtempSync(join(tmpdir(), 'repository-'));
  await prepareFolder(folder);
  return { folder, repository: repositoryIn(folder) };
}
const author = { id: '1', name: 'Robin', email: 'robin@studio.example' };

test('a branch is found where Git has packed it away, and never by a name that leads elsewhere', async () => {
  const { folder, repository } = await newRepository();
  const files = [{ path: 'notes.md', content: 'One' }];
  const first = { branch: 'main', parent: undefined, message: 'Notes', author, files };
  const head = await repository.commit(first);
  for (const _ of ['in its file', 'packed']) {
    expect(await repository.headOf('main')).toBe(head);
    expect(await repository.headOf('../heads/main')).toBeUndefined();
    await git(folder, 'pack-refs', '--all');
  }
});

test('a new file is in nobody’s way where both sides have removed one that was like it', async () => {
  const { repository } = await newRepository();
  const content = 'a: 0\nb: 0\nc: 0\n';
  const commit = (parent: string | undefined, path: string, text: string, removed: string[] = []) =>
    repository.prepare({
      parent,
      message: path,
      author,
      files: [{ path, content: text }],
      removed,
    });
  const base = await commit(undefined, 'old.css', content);
  const ours = await commit(base, 'new.css', content, ['old.css']);
  const theirs = await commit(base, 'notes.md', 'Gone', ['old.css']);
  const changed = await commit(base, 'old.css', 'a: 1\n');
  for (const sides of [
    { ours, theirs },
    { ours: theirs, theirs: ours, base },
  ]) {
    const { tree, conflicts } = await repository.join(sides);
    expect(conflicts).toEqual([]);
    expect(await repository.changedBetween(ours, tree)).toEqual(['notes.md']);
  }
  expect((await repository.join({ ours: changed, theirs })).conflicts).toEqual(['old.css']);
});

test('a file that has changed with each of many commits holds up nobody', async () => {
  const { folder, repository } = await newRepository();
  const commits = Array.from({ length: 15_000 }, (_, at) => {
    const text = `${at}`;
    return `commit refs/heads/main\ncommitter Robin <robin@studio.example> ${at} +0000\ndata 0\nM 644 inline version.txt\ndata ${text.length}\n${text}\n`;
  });
  await gitWith(folder, commits.join(''), 'fast-import', '--quiet');
  const head = (await repository.headOf('main')) ?? '';
  const begun = performance.now();
  const { 'version.txt': versions } = await repository.versionsIn({ of: [head] });
  // With that of before the first one.
  expect(versions).toHaveLength(15_001);
  expect(performance.now() - begun).toBeLessThan(4000);
});

test('a few kilobytes that name half a million files, or hold gigabytes, hold up nobody', async () => {
  const { folder, repository } = await newRepository();
  const make = async (content: string, ...order: string[]) =>
    (await gitWith(folder, content, ...order)).toString().trim();
  const holding = (kind: string, held: string) =>
    make(Array.from({ length: 80 }, (_, at) => `${kind} ${held}\t${at}\n`).join(''), 'mktree');
  const committed = (tree: string) =>
    make(
      `tree ${tree}\nauthor R <r> 0 +0000\ncommitter R <r> 0 +0000\n\n`,
      ...['hash-object', '-w', '-t', 'commit', '--stdin'],
    );
  const file = await make('a'.repeat(100_000), 'hash-object', '-w', '--stdin');
  const twice = async (...held: [string, string]) => holding('040000 tree', await holding(...held));
  const thousands = await twice('100644 blob', file);
  const files = await repository.filesAt(await committed(thousands));
  await expect(repository.contentsOf(files)).rejects.toThrow('too large together');
  // Git names other repositories more quickly than files.
  const more = await twice('160000 commit', '1'.repeat(40));
  const of = [await committed(await holding('040000 tree', more))];
  await expect(repository.filesAt(of.join())).rejects.toThrow('too many files');
  await expect(repository.versionsIn({ of })).rejects.toThrow('too many files');
});
