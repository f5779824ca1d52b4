/*
 * Checks which designs figmaLinksIn finds in a text, and that addressOf writes each in one form,
 * whatever page name or other parameters the link had.
 */
import { expect, test } from 'vitest';
import { addressOf, figmaLinksIn } from './figma-links.ts';

const FILE = 'https://www.figma.com/design/aB1';

test.each([
  [`See ${FILE}/Home-page?node-id=12-34&t=x. And (${FILE}), too`, [`${FILE}?node-id=12-34`, FILE]],
  ['https://figma.com/file/aB1/Home?type=design&node-id=12%3A34', [`${FILE}?node-id=12-34`]],
  [`[design](${FILE}) and ${FILE}/Other-name`, [FILE]],
  // Parts of a component have longer names, which open the file alone.
  [`${FILE}?node-id=12-34-56`, [FILE]],
  ['https://www.figma.com/proto/aB1 http://www.figma.com/design/aB1', []],
  ['https://figma.com.example/design/aB1 https://www.figma.com/design/a_b', []],
])('%s links to %j', (text, links) => {
  // Both 12-34 and 12%3A34 are kept as 12:34 and written as 12-34, so they compare equal.
  expect(figmaLinksIn(text).map(addressOf)).toEqual(links);
});
