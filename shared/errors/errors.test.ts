import { expect, test } from 'vitest';
import {
  cloudErrorMessage,
  diskIsFull,
  help,
  pendingSignIn,
  unknownFailure,
  userErrorMessage,
} from './index.ts';

const notReached = 'Trellane could not be reached. Check your connection and try again.';
const tooLate =
  'Trellane did not answer in time. The action may still finish, so check its result before trying again.';
const fromMain = (text: string) =>
  new Error(`Error invoking remote method 'trellane:api': ${text}`);
const caught = (work: () => unknown) => {
  try {
    work();
  } catch (error) {
    return error;
  }
};
const cutOff = caught(() => JSON.parse('{"a": "b'));

test.each<[string, unknown, string, string?]>([
  ['a refusal', fromMain('Error: Request is too large'), 'Request is too large'],
  ['a refusal as text', fromMain('Error: Stop.').message, 'Stop.'],
  [
    'a known refusal',
    fromMain('Error: Finish or cancel the current sign-in first.'),
    'Finish or cancel the current sign-in first.',
    pendingSignIn,
  ],
  ['a time-out', fromMain('TimeoutError: The operation was aborted due to timeout'), tooLate],
  ['a time-out here', new DOMException('Too late', 'TimeoutError'), tooLate],
  ['no JSON', fromMain('SyntaxError: Unexpected token <'), 'The request failed.', unknownFailure],
  ['half a JSON text', cutOff, 'The request failed.', unknownFailure],
  ['no connection', new TypeError('Failed to fetch'), notReached],
  ['no connection in main', fromMain('TypeError: fetch failed'), notReached],
  ['its bare text', 'Failed to fetch', 'Failed to fetch', notReached],
  ['nearly its text', 'Failed to fetch.', 'Failed to fetch.'],
  ['a cancellation', new DOMException('Stopped by you.', 'AbortError'), 'Stopped by you.'],
  ['a stack trace', 'Broken\n    at run (a.js:1)', 'Broken\n    at run (a.js:1)', unknownFailure],
  ['a validator as text', '[ { "code": 1 } ]', '[ { "code": 1 } ]', unknownFailure],
  ['a system code', ' EISDIR: it is a folder ', 'EISDIR: it is a folder', unknownFailure],
  ['a full disk', fromMain('Error: ENOSPC: no space left on device, write'), diskIsFull],
  ['a class name', 'TypeError: x is not', 'TypeError: x is not', unknownFailure],
  ['a code without a colon', 'EPERM in a.txt', 'EPERM in a.txt', unknownFailure],
  ['a word like a code', 'ENOENTRY is closed.', 'ENOENTRY is closed.'],
  ['an empty text', '', 'The request failed.', unknownFailure],
  ['an empty error', new Error(''), 'The request failed.', unknownFailure],
  ['another value', { message: 'no' }, 'The request failed.', unknownFailure],
  ['an unhelpful text', 'Something went wrong.', 'Something went wrong.', unknownFailure],
])('words %s', (_case, error, cloud, person = cloud) => {
  expect(cloudErrorMessage(error)).toBe(cloud);
  expect(userErrorMessage(error)).toBe(person);
});

test('no guidance is hidden or replaced when it is shown as an error again', () => {
  for (const guidance of help.values()) expect(userErrorMessage(guidance)).toBe(guidance);
});
