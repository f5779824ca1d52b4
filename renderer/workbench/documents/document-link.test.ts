import { expect, test } from 'vitest';
import { linkedDocument } from './document-link.ts';

test.each([
  ['../b.md#part', 'docs/b.md'],
  ['./c.md?x=1', 'docs/guide/c.md'],
  ['d.md#a?b', 'docs/guide/d.md'],
  ['../../../x.md', undefined],
  ['../..', undefined],
  ['#part', undefined],
  ['/x.md', undefined],
  ['', undefined],
  ['mailto:robin@studio.example', undefined],
  ['HTTPS://studio.example/x.md', undefined],
])('in docs/guide/a.md the link %s leads to %s', (target, document) => {
  expect(linkedDocument('docs/guide/a.md', target)).toBe(document);
});
