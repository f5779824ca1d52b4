/*
 * Checks on real files that the device id is made once, is kept twice and is replaced only when
 * both copies have lost it.
 */
import { mkdtemp, readdir, readFile, truncate, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { studyDevice } from './index.ts';

test('simultaneous first callers get one id, which outlasts the loss of either file', async () => {
  const root = join(await mkdtemp(join(tmpdir(), 'trellane-device-')), 'provider-workspace');
  const ids = await Promise.all(Array.from({ length: 8 }, () => studyDevice(root)));
  const [id] = ids;
  expect(new Set(ids).size).toBe(1);
  const files = (await readdir(root)).map((name) => join(root, name));
  expect(files).toHaveLength(2);
  for (const file of files) {
    // An emptied file reads as having no id, so the next call fills it again from the other.
    await truncate(file);
    expect(await studyDevice(root)).toBe(id);
    expect(await readFile(file, 'utf8')).toContain(id);
  }
  // Nobody knows it any more, and replies go on.
  for (const file of files) await writeFile(file, '{"id": "x"}');
  // Both files can be read but "x" is no UUID, so this counts as no id and makes a new one instead
  // of throwing.
  const next = await studyDevice(root);
  expect(next).not.toBe(id);
  expect(await studyDevice(root)).toBe(next);
});
