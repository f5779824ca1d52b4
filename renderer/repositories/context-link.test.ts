/*
 * Runs contextLink on links in a file two folders deep: dots are resolved, queries and fragments
 * dropped, while links that climb too far, name no file or start with a slash or scheme give null.
 */
import { expect, test } from 'vitest';
import { contextLink } from './context-link.ts';

test.each([
  ['../b.md#part', 'docs/b.md'],
  ['./c.md?x=1', 'docs/guide/c.md'],
  ['d.md#a?b', 'docs/guide/d.md'],
  ['../../../x.md', null],
  ['../..', null],
  ['#part', null],
  ['/x.md', null],
  ['', null],
  ['mailto:robin@studio.example', null],
  ['HTTPS://studio.example/x.md', null],
])('in docs/guide/a.md the link %s leads to %s', (target, document) => {
  expect(contextLink('docs/guide/a.md', target)).toBe(document);
});
