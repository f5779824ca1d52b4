/*
 * Checks `whatFits` with a limit of 4 and two files present: `plan.md` and `data/1.csv` take the
 * two free places, and `known.txt` needs none.
 */
import { expect, test } from 'vitest';
import { whatFits } from './local-changes.ts';

test('where little room is left, documents and known files are saved first', () => {
  const files = ['data/1.csv', 'data/2.csv', 'known.txt', 'plan.md'].map((path) => ({ path }));
  const { fitting, others } = whatFits(files, new Set(['known.txt', 'old.txt']), 4);
  expect(fitting.map(({ path }) => path)).toEqual(['plan.md', 'data/1.csv', 'known.txt']);
  expect(others).toEqual([{ path: 'data/2.csv' }]);
});
