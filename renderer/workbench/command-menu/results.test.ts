import { expect, test } from 'vitest';
import type { SearchMatch, WorkspaceSnapshot } from '../../../shared/cloud/index.ts';
import { localResults, messageResults } from './results.ts';

const data = {
  sites: [
    { id: 'w1', name: 'Bakery' },
    { id: 'w2', name: 'Dentist' },
  ],
  chats: Array.from({ length: 80 }, (_, index) => ({
    id: `c${index}`,
    title: `Talk ${index}`,
    site_id: index % 2 ? 'w2' : null,
  })),
  website_grants: [{ site_id: 'w2', state: 'revoked' }],
} as unknown as WorkspaceSnapshot;
const titles = (query: string) => localResults(data, query).map(({ title }) => title);

test('everything is offered in its order, forty at most', () => {
  const all = titles('');
  expect(all).toHaveLength(40);
  expect(all.slice(0, 2)).toEqual(['New conversation', 'Contact us']);
  expect(all.slice(9, 14)).toEqual([
    'Settings · AI connections',
    'Bakery',
    'Dentist',
    'Talk 0',
    'Talk 2',
  ]);
});

test('the kind of a result is searched, too, and spaces count', () => {
  expect(titles('WEBSITE')).toEqual(['Bakery', 'Dentist']);
  expect(titles('bakery ')).toEqual(['Bakery']);
  expect(titles(' bakery')).toEqual([]);
});

test('messages of gone conversations and of closed websites are not shown', () => {
  const match = (chat_id: string, site_id: string | null) =>
    ({ chat_id, site_id, message_id: chat_id, title: chat_id, role: 'assistant' }) as SearchMatch;
  const found = messageResults(data, [match('c0', null), match('c1', 'w2'), match('c99', null)]);
  expect(found.map(({ title, category }) => [title, category])).toEqual([['c0', 'Saved reply']]);
});
