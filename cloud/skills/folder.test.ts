/*
 * Checks that line breaks at the end of a text don't count in a comparison, while leading ones do.
 */
import { expect, test } from 'vitest';
import { sameFiles } from './folder.ts';

test('a text says the same however it ends, and many empty lines in it hold up nobody', () => {
  const text = `${'\n'.repeat(400_000)}Rye`;
  expect(sameFiles({ 'a.md': text }, { 'a.md': `${text}\n\n` })).toBe(true);
  expect(sameFiles({ 'a.md': text }, { 'a.md': `\n${text}` })).toBe(false);
}, 3000);
