import { expect, test } from 'vitest';
import { readFromSshServer, readToSshServer, sshBytes } from './ssh-channel.ts';

const input = { type: 'input', data: 'ab+/' } as const;
const command = { type: 'open', kind: 'exec', command: 'echo ","data":"ї"' } as const;

test.each([
  ['as it is written', String(sshBytes(input)), input],
  ['a command in any language', String(sshBytes(command)), command],
  ['with its parts in turn', '{"data":"ab+/","type":"input"}', input],
  ['with escapes', '{"type":"input","data":"ab+\\/"}', input],
  ['of another kind in the end', '{"type":"input","data":"ab","type":"eof"}', { type: 'eof' }],
  ['cut off', '{"type":"input","data":"ab"', undefined],
  ['cut off in the middle', '{"type":"input","more":{"a":1,"data":"ab"}', undefined],
  ['without an end', '{"type":"input","data":"}', undefined],
])('input for a website’s server is read: %s', (_, text, message) => {
  expect(readToSshServer(Buffer.from(text))).toEqual(message);
});

test('output comes with its place among the others', () => {
  const output = { type: 'stdout', data: 'ab+/', sequence: 7 } as const;
  expect(readFromSshServer(sshBytes(output))).toEqual(output);
});
