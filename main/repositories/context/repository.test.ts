/*
 * Builds real repositories in temporary folders to check that listing a large commit lets other
 * work run in between, and that opening a repository settles its line endings even where it
 * already existed.
 */
import { execFileSync } from 'node:child_process';
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { type ObjectType, objectIdOf, storedForm } from '../../../shared/git/index.ts';
import { listCommit, openRepository, writeStored } from './repository.ts';

test('while thousands of folders are listed, the rest of the program has its turn', async () => {
  const dir = mkdtempSync(join(tmpdir(), 'folders-'));
  await openRepository(dir);
  const keep = async (type: ObjectType, body: Buffer) => {
    const stored = storedForm(type, body);
    const id = objectIdOf(stored);
    await writeStored(dir, id, stored);
    return id;
  };
  const entry = (mode: string, name: string, id: string) =>
    Buffer.concat([Buffer.from(`${mode} ${name}\0`), Buffer.from(id, 'hex')]);
  // The blob behind this id is never stored: listing copies the id from the tree without reading
  // the file.
  const folder = await keep('tree', entry('100644', 'a.md', 'a'.repeat(40)));
  const names = Array.from({ length: 3000 }, (_, index) => `part-${1000 + index}`);
  // Every entry names the same stored tree, so three objects are enough for 3000 folders with one
  // file each.
  const all = Buffer.concat(names.map((name) => entry('40000', name, folder)));
  const commit = await keep('commit', Buffer.from(`tree ${await keep('tree', all)}\n\n`));

  let isWaiting = true;
  // This runs only when the event loop turns; awaiting settled promises alone would leave the flag
  // true.
  setImmediate(() => {
    isWaiting = false;
  });
  const { files } = await listCommit(dir, commit);
  expect(files.size).toBe(3000);
  expect(isWaiting).toBe(false);
});

test('Git for Windows leaves the ends of lines alone, also in a repository from before', async () => {
  const dir = mkdtempSync(join(tmpdir(), 'lines-'));
  const git = (...order: string[]) =>
    execFileSync('git', ['-C', dir, ...order], { encoding: 'utf8' });
  await openRepository(dir);
  // Git fails here if the key is missing, so this also proves that the first opening wrote it.
  git('config', '--local', '--unset', 'core.autocrlf');
  await openRepository(dir);
  const settings = join(dir, 'settings');
  writeFileSync(settings, '[core]\n\tautocrlf = true\n');
  // The global file says true and yields to the repository's own setting, so false must come from
  // the second opening.
  const env = { ...process.env, GIT_CONFIG_GLOBAL: settings };
  const read = ['-C', dir, 'config', 'core.autocrlf'];
  expect(execFileSync('git', read, { encoding: 'utf8', env })).toBe('false\n');
});
