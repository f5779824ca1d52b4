import { expect, test } from 'vitest';
import { createTakenNames } from './index.ts';

test('a name is free unless it differs from another by case alone, or a file would be a folder', () => {
  const take = createTakenNames(['docs/a/one.md', 'README.md']);
  const asked = [
    'docs/a/two.md',
    'docs/b',
    'docs/A/one',
    'readme.md',
    'docs/b/c',
    'docs',
    'Docs/d',
  ];
  expect(asked.map(take)).toEqual([true, true, false, false, false, false, false]);
  // What was refused has taken nothing.
  expect(take('docs/a/one')).toBe(true);
});

test('thousands of files in a very deep folder are looked through at once', () => {
  const begun = performance.now();
  const take = createTakenNames();
  for (let at = 0; at < 10_000; at++) expect(take(`${'a/'.repeat(240)}${at}`)).toBe(true);
  expect(performance.now() - begun).toBeLessThan(1500);
});
