/*
 * Runs the storage against a real file in a fresh temporary folder for each test. A second storage
 * created on the same path plays the next start of the app, since it can know only what reached
 * the disk. Listing the folder shows whether the file is gone.
 */
import { mkdtempSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { createAuthStorage } from './auth-storage.ts';

let folder: string;
let file: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'trellane-sign-in-'));
  file = join(folder, 'sign-in.json');
});

test('keeps its entries in one private file until the last one is gone', () => {
  const storage = createAuthStorage(file);
  storage.setItem('one', 'A');
  storage.setItem('two', 'B');
  storage.setItem('one', null);
  expect(readFileSync(file, 'utf8')).toBe('{"two":"B"}');
  expect(statSync(file).mode & 0o777).toBe(0o600);
  expect(createAuthStorage(file).getItem('two')).toBe('B');
  storage.setItem('two', undefined);
  expect(readdirSync(folder)).toEqual([]);
  // Clearing with the file already deleted must not throw.
  storage.clear();
  expect(storage.getItem('two')).toBeNull();
});

// Cut-off JSON, an array, a value that is no string, and null: each counts as no entries, and the
// next write replaces the file.
test.each(['{"one": "A"', '["A"]', '{"one": 1}', 'null'])('starts empty from %s', (text) => {
  writeFileSync(file, text);
  const storage = createAuthStorage(file);
  expect(storage.getItem('one')).toBeNull();
  storage.setItem('one', 'B');
  expect(readFileSync(file, 'utf8')).toBe('{"one":"B"}');
});

test('whoever is leaving is gone from the disk before the last use of their entries', () => {
  const storage = createAuthStorage(file);
  storage.setItem('one', 'A');
  storage.leaveDisk();
  // This write stays in memory too, because leaving lasts until `clear`; after that, entries reach
  // the disk again.
  storage.setItem('two', 'B');
  expect([readdirSync(folder), storage.getItem('one')]).toEqual([[], 'A']);
  storage.clear();
  storage.setItem('one', 'C');
  expect(createAuthStorage(file).getItem('one')).toBe('C');
});

test('lives in memory alone without a file', () => {
  const storage = createAuthStorage();
  storage.setItem('one', 'A');
  expect(storage.getItem('one')).toBe('A');
  expect(createAuthStorage().getItem('one')).toBeNull();
});
