/*
 * Joins short texts both as prose and as code, then two long ones that try the limit on changed
 * lines. In the table each word stands for a line, and `undefined` for texts that can't be joined.
 */
import { expect, test } from 'vitest';
import { joinTexts } from './join-texts.ts';

const lines = (...text: string[]) => text.join('\n');

// With "both at the end", each side adds at 2 to 2 of the common text. Prose compares by `<`, so
// neither is in the way and `a` precedes `b c`; code compares by `<=` and gives nothing.
test.each<[string, string, string, string, string | undefined, string | undefined]>([
  // What it is, the common text, both others, the same as prose, and as code.
  ['different lines', '1 2 3 4 5', '1 b 3 4 5', '1 2 3 d 5', '1 b 3 d 5', '1 b 3 d 5'],
  ['lines side by side', '1 2 3', 'a 2 3', '1 b 3', 'a b 3', undefined],
  ['both at the end', '1 2', '1 2 a', '1 2 b c', '1 2 a b c', undefined],
  ['under the same heading', '1', '1 h a _', '1 h b _', '1 h a b _', undefined],
  ['the same twice', '1 2 3', '1 b 3 4', '1 b 3 4', '1 b 3 4', '1 b 3 4'],
  ['one contains the other', '1', '1 a', '1 a b', '1 a b', undefined],
  ['the same line', '1 2 3', '1 b 3', '1 c 3', undefined, undefined],
  ['changed and removed', '1 2 3 4', '1 4', '1 2 c 4', undefined, undefined],
  ['added inside what went', '1 2 3 4', '1 4', '1 2 x 3 4', undefined, undefined],
  ['removed and added elsewhere', '1 2 3 4 5', '1 3 4 5', '1 2 3 4 5 6', '1 3 4 5 6', '1 3 4 5 6'],
])('%s', (_, common, first, second, prose, code) => {
  const text = (words: string) => lines(...words.split(' '));
  const joined = (isProse: boolean) =>
    joinTexts(text(common), { first: text(first), second: text(second), prose: isProse });
  expect([joined(true), joined(false)]).toEqual([prose, code].map((words) => words && text(words)));
});

test('a text that was written anew is not compared for ever', () => {
  const long = (word: string) =>
    Array.from({ length: 60_000 }, (_, n) => `${word} ${n}`).join('\n');
  expect(
    joinTexts(long('a'), { first: long('b'), second: long('c'), prose: true }),
  ).toBeUndefined();
});

test('a text of very many lines takes up what both have changed', () => {
  // One added line on each side stays far below the limit, which counts changed lines and not the
  // length of the text.
  const long = Array.from({ length: 200_000 }, (_, n) => `${n}`).join('\n');
  const [first, second] = [`a\n${long}`, `${long}\nb`];
  expect(joinTexts(long, { first, second, prose: false }) === `a\n${long}\nb`).toBe(true);
});
