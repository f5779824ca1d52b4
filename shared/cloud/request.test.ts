import { expect, test } from 'vitest';
import { accountRequests, chatRequests, filled } from './index.ts';

const org = '11111111-1111-4111-8111-111111111111';

test('a filled request holds its path, query and body', () => {
  expect(filled(accountRequests.me, {})).toEqual({ method: 'GET', path: '/api/me' });
  expect(
    filled(chatRequests.create, { org, body: { title: 'Fix the menu', siteId: null } }),
  ).toEqual({
    method: 'POST',
    path: `/api/workspaces/${org}/chats`,
    body: { title: 'Fix the menu', siteId: null },
  });
  expect(
    filled(chatRequests.search, { org, query: { q: 'a & b', site: 'general', cursor: undefined } })
      .path,
  ).toBe(`/api/workspaces/${org}/chats/search?q=a+%26+b&site=general`);
});
