/*
 * Checks how a change whose saving got no answer is judged: 'saved' where the newest fields hold
 * it, 'apart' where only other fields moved, 'collides' otherwise.
 */
import { expect, test } from 'vitest';
import { afterFailure } from './use-task-draft.ts';

const before = { title: 'T', details: 'D', priority: 'low', acceptance: '', risks: '' } as const;

test.each([
  ['saved', { title: 'Mine' }, { title: 'Mine' }],
  ['apart', { title: 'Mine' }, { priority: 'high' }],
  ['collides', { title: 'Mine' }, { title: 'Theirs' }],
  // Taking up a declined Action changes no field of it.
  ['collides', {}, {}],
] as const)('a change without an answer is %s', (state, changes, newest) => {
  expect(afterFailure(changes, before, { ...before, ...newest })).toBe(state);
});
