import { expect, test } from 'vitest';
import {
  CloudRequestError,
  SafeToolError,
  safeToolMessage,
  WebsiteRepositoryRequired,
} from './index.ts';

test.each([
  [new SafeToolError('Choose a website.'), 'Choose a website.'],
  [new WebsiteRepositoryRequired(), 'Choose the GitHub repository for this website.'],
  [new CloudRequestError('No such task.', 404), 'No such task.'],
  [new CloudRequestError('Key 4711 failed.', 500), undefined],
  [new TypeError('fetch failed'), undefined],
  ['text', undefined],
])('shows of %s only what is meant to be read', (error, message) => {
  expect(safeToolMessage(error)).toBe(message);
});
