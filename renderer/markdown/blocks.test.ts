import { expect, test } from 'vitest';
import { markdownBlocks } from './blocks.ts';

test.each<[string, string, string[]]>([
  ['paragraphs', 'One\nline\n\nTwo', ['One\nline\n', 'Two']],
  ['a code fence with blank lines', '```php\na\n\nb\n```\n\nEnd', ['```php\na\n\nb\n```\n', 'End']],
  ['a fence within a longer one', '````\n```\n\na\n````\n\nEnd', ['````\n```\n\na\n````\n', 'End']],
  ['a code fence that is still open', 'A\n\n```\na\n\nb', ['A\n', '```\na\n\nb']],
  ['a loose list', '- a\n\n  more\n\n- b\n\nEnd', ['- a\n\n  more\n\n- b\n', 'End']],
  ['a list after a paragraph', 'Text\n\n1. a\n\n2. b', ['Text\n', '1. a\n\n2. b']],
  [
    'a text with link definitions',
    '[a][1]\n\nMore\n\n[1]: https://a.example',
    ['[a][1]\n\nMore\n\n[1]: https://a.example'],
  ],
])('cuts %s', (_, text, blocks) => {
  expect(markdownBlocks(text)).toEqual(blocks);
});

test('a growing text changes only its last piece', () => {
  const text = 'One\n\n- a\n- b\n\n```\ncode\n\n```\n\nLast words';
  const before = markdownBlocks(text.slice(0, -5));
  expect(markdownBlocks(text).slice(0, -1)).toEqual(before.slice(0, -1));
});

test('of a long list only the end is read anew', () => {
  const items = Array.from({ length: 1000 }, (_, index) => `${index + 1}. item\n   more of it`);
  const blocks = markdownBlocks(items.join('\n'));
  expect(blocks.join('\n')).toBe(items.join('\n'));
  expect(Math.max(...blocks.map((block) => block.split('\n').length))).toBeLessThan(210);
  expect(blocks[1]).toMatch(/^101\. item/);
});
