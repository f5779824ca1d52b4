import { expect, test } from 'vitest';
import { withHead, withOneDescription } from './head.ts';

const skill = (description: string, instructions: string) => ({
  name: 'Hours',
  description,
  instructions,
  files: {},
  defaults: {},
  capabilities: [],
  suggested_cadence: null,
});
const says = (description: string) =>
  `---\nname: hours\ndescription: ${description}\n---\n\n# Hours\n`;
const before = skill('Old', says('Old'));

test.each([
  ['changed in its field', skill('New', says('Old')), skill('New', says('New'))],
  ['changed in the head', skill('Old', says('New')), skill('New', says('New'))],
  ['changed in both', skill('New', says('Newer')), skill('New', says('New'))],
  ['taken out of its field', skill('', says('Old')), skill('', says('Old'))],
  ['without a head', skill('New', '# Hours\n'), skill('New', '# Hours\n')],
])('a description %s', (_, given, kept) => {
  expect(withOneDescription(before, given)).toEqual(kept);
});

test('a head is put before a text with lines across it', () => {
  const text = '# Hours\n\n---\nname: none\n---\n\nBelow\n';
  expect(withHead(text, { name: 'hours' })).toBe(`---\nname: hours\n---\n\n${text}`);
});
