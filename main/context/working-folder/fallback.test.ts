import { mkdtempSync } from 'node:fs';
import { readFile, rename, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { hashOf } from '../../../shared/hash.ts';
import { buildFallback } from './fallback.ts';

const identity = { userId: 'u', orgId: 'o', chatId: 'c' };
const key = hashOf('key');
const document = (path: string, content: string) => ({
  id: 'b7a44a5c-56a5-4e0c-8f0a-0a5b0f0d7a01',
  path,
  title: path,
  content,
  content_hash: hashOf(content),
});

let root: string;
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'fallback-'));
});
const build = (...documents: object[]) =>
  buildFallback(root, identity, { website: null, documents }, key);
const read = (folder: string, path: string) =>
  readFile(join(folder, '.trellane/context', path), 'utf8');

test('an edit is carried on, everything else follows the cloud', async () => {
  const first = await build(document('a.md', 'a'), document('b.md', 'b'), document('b.md', 'no'));
  await writeFile(join(first, '.trellane/context/a.md'), 'mine');
  const second = await build(document('a.md', 'a2'), document('b.md', 'b2'));
  expect([await read(second, 'a.md'), await read(second, 'b.md')]).toEqual(['mine', 'b2']);
  // The cloud's list did not come this time.
  const third = await build();
  expect([await read(third, 'a.md'), await read(third, 'b.md')]).toEqual(['mine', 'b2']);
});

test('an agent’s file in the place of a document’s folder does not end the conversation', async () => {
  const first = await build();
  await writeFile(join(first, '.trellane/context/notes'), 'mine');
  const second = await build(document('notes/a.md', 'a'), document('b.md', 'b'));
  expect([await read(second, 'notes'), await read(second, 'b.md')]).toEqual(['mine', 'b']);
  expect(await readFile(join(second, 'website-context.md'), 'utf8')).not.toContain('notes/a.md');
});

test('a folder that was replaced by a link is not written to', async () => {
  await build();
  await rename(join(root, 'fallbacks'), join(root, 'elsewhere'));
  await symlink(join(root, 'elsewhere'), join(root, 'fallbacks'));
  await expect(build()).rejects.toThrow('The fallback workspace folder was replaced.');
});
