import { expect, test } from 'vitest';
import { readFromSshServer, readToSshServer, sshText } from './ssh-channel.ts';

const input = { type: 'input', data: 'ab+/' } as const;

test.each([
  ['as it is written', sshText(input), input],
  ['with its parts in turn', '{"data":"ab+/","type":"input"}', input],
  ['with escapes', '{"type":"input","data":"ab+\\/"}', input],
  ['of another kind in the end', '{"type":"input","data":"ab","type":"eof"}', { type: 'eof' }],
  ['cut off', '{"type":"input","data":"ab"', undefined],
  ['cut off in the middle', '{"type":"input","more":{"a":1,"data":"ab"}', undefined],
  ['without an end', '{"type":"input","data":"}', undefined],
])('input for a website’s server is read: %s', (_, text, message) => {
  expect(readToSshServer(text)).toEqual(message);
});

test('output comes with its place among the others', () => {
  const output = { type: 'stdout', data: 'ab+/', sequence: 7 } as const;
  expect(readFromSshServer(sshText(output))).toEqual(output);
});
