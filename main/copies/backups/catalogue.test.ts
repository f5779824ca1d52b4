/*
 * Checks which damaged notes `currentCatalogue` treats as absent and which it refuses.
 */
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { currentCatalogue, saveCatalogue } from './catalogue.ts';

test('a power cut that has emptied the note of a copy keeps nobody from a new one', async () => {
  const root = mkdtempSync(join(tmpdir(), 'catalogue-'));
  const key = 'a'.repeat(64);
  const known = { schema: 1, key, operationId: crypto.randomUUID() } as const;
  await saveCatalogue(root, known);
  expect(await currentCatalogue(root, key)).toEqual(known);
  // Empty text fails in `JSON.parse` with a SyntaxError, which is turned into undefined.
  writeFileSync(join(root, `${key}.json`), '');
  expect(await currentCatalogue(root, key)).toBeUndefined();
  // This note is well formed but names another key than its file, and that error is passed on.
  writeFileSync(join(root, `${key}.json`), JSON.stringify({ ...known, key: 'b'.repeat(64) }));
  await expect(currentCatalogue(root, key)).rejects.toThrow('context changed');
});
