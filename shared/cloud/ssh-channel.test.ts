import { expect, test } from 'vitest';
import { readToSshServer, sshInput } from './ssh-channel.ts';

test.each([
  ['as the app writes it', sshInput('ab+/'), { type: 'input', data: 'ab+/' }],
  ['with its parts in turn', '{"data":"ab+/","type":"input"}', { type: 'input', data: 'ab+/' }],
  ['with escapes', '{"type":"input","data":"ab+\\/"}', { type: 'input', data: 'ab+/' }],
  ['of another kind in the end', '{"type":"input","data":"ab","type":"eof"}', { type: 'eof' }],
  ['cut off', '{"type":"input","data":"ab"', undefined],
  ['without an end', '{"type":"input","data":"}', undefined],
])('input for a website’s server is read: %s', (_, text, message) => {
  expect(readToSshServer(text)).toEqual(message);
});
