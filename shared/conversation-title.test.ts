import { expect, test } from 'vitest';
import { isValidTitle } from './conversation-title.ts';

test.each([
  ['a', true],
  [`  ${'a'.repeat(100)}  `, true],
  ['🙂'.repeat(50), true],
  ['🙂'.repeat(51), false],
  ['a'.repeat(101), false],
  ['  ', false],
  ['two\nlines', false],
  ['tab\t', false],
  ['a\u2028b', false],
  ['a\u202eb', false],
])('the title %j', (title, expected) => {
  expect(isValidTitle(title)).toBe(expected);
});
