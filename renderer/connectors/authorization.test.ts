import { expect, test } from 'vitest';
import { accountAuthorizationUrl } from './authorization.ts';

test.each([
  ['google-analytics', 'https://accounts.google.com/o/oauth2?x=1', true],
  ['google-analytics', 'https://www.figma.com/oauth', false],
  ['google-analytics', 'https://accounts.google.com.example/', false],
  ['google-analytics', 'https://robin@accounts.google.com/', false],
  ['figma', 'http://www.figma.com/oauth', false],
  ['unknown', 'null', false],
])('a sign-in to %s at %s is opened: %s', (provider, link, isOpened) => {
  const open = () => accountAuthorizationUrl(provider, link);
  if (isOpened) expect(open()).toBe(link);
  else expect(open).toThrow('This sign-in could not be opened.');
});
