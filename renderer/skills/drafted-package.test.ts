import { expect, test } from 'vitest';
import { draftedPackage } from './drafted-package.ts';

const json = (instructions: string) => JSON.stringify({ name: 'Hours', instructions }, null, 2);
const fenced = (text: string) => `\`\`\`json\n${text}\n\`\`\``;

test.each<[string, string, string | undefined]>([
  ['prose around a block', `Here it is:\n\n${fenced(json('# A'))}\n\nShall I go on?`, '# A'],
  ['two blocks', `${fenced(json('# A'))}\n${fenced(json('# B'))}`, '# A'],
  ['no block', json('# A'), '# A'],
  ['a block inside the instructions', fenced(json('```\nwp\n```\n')), '```\nwp\n```\n'],
  ['a block inside a whole reply', json('```\nwp\n```\n'), '```\nwp\n```\n'],
  ['another language', '```yaml\nname: Hours\n```', undefined],
  ['a list', fenced('[1]'), undefined],
  ['prose alone', 'What should the skill do?', undefined],
])('%s', (_, reply, instructions) => {
  expect(draftedPackage(reply)?.instructions).toBe(instructions);
});
