import { expect, test } from 'vitest';
import {
  accountAuthorizationUrl,
  authorizationUrl,
  contentsquareAuthorizationUrl,
} from './authorization.ts';

const account = (provider: string) => (link: string) => accountAuthorizationUrl(provider, link);
const contentsquare = 'https://app.contentsquare.com/authorize?state=a&code_challenge_method=S256';

test.each([
  [account('google-analytics'), 'https://accounts.google.com/o/oauth2?x=1', true],
  [account('google-analytics'), 'https://www.figma.com/oauth', false],
  [account('google-analytics'), 'https://accounts.google.com.example/', false],
  [account('google-analytics'), 'https://robin@accounts.google.com/', false],
  [account('figma'), 'http://www.figma.com/oauth', false],
  [account('unknown'), 'null', false],
  [authorizationUrl, 'https://www.figma.com/oauth?state=a', true],
  [authorizationUrl, 'https://www.figma.com/oauth/mcp', false],
  [contentsquareAuthorizationUrl, contentsquare, true],
  [contentsquareAuthorizationUrl, contentsquare.replace('S256', 'plain'), false],
  [contentsquareAuthorizationUrl, contentsquare.replace('state=a', 'state='), false],
  [contentsquareAuthorizationUrl, contentsquare.replace('//', '//robin@'), false],
  [contentsquareAuthorizationUrl, contentsquare.replace('.com', '.example'), false],
])('%o opens %s: %s', (check, link, isOpened) => {
  if (isOpened) expect(check(link)).toBe(link);
  else expect(() => check(link)).toThrow();
});
