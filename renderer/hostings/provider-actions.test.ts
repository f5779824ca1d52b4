import { expect, test } from 'vitest';
import { type LabelKey, translate } from '../../shared/texts/index.ts';
import {
  humanizeToolName,
  providerActionLine,
  providerActionTarget,
  recentProviderActions,
} from './provider-actions.ts';

const english = (key: LabelKey) => translate('en', key);
const request = (state: string, sent: object = {}) => ({
  requestId: state,
  tool: 'add_dns_record',
  state,
  createdAt: '2026-05-01T10:00:00Z',
  ...sent,
});

test.each([
  [{ domain: 'Shop.Example', name: 'www', type: 'CNAME' }, 'www.shop.example (CNAME)'],
  [{ domain: 'shop.example', name: '@', type: 'cname' }, 'shop.example'],
  [{ domain: 'shop.example', name: 'WWW.shop.example' }, 'www.shop.example'],
  [{ domain: 'shop.example', name: 'shop.example', type: 'A' }, 'shop.example (A)'],
  [{ domain: 'shop.example', name: 'a <b>' }, 'shop.example'],
  [{ parent: 'shop.example', label: 'new', type: 'A' }, 'new.shop.example'],
  [{ name: 'www', type: 'A' }, ''],
  [{ domain: `${'a'.repeat(63)}.`.repeat(4) }, ''],
])('%j is about "%s"', (sent, target) => {
  expect(providerActionTarget(sent)).toBe(target);
});

test.each([
  ['done', { text: 'Added DNS record', status: '', failed: false, error: '' }],
  ['running', { text: 'Add DNS record', status: 'Running', failed: false }],
  ['unknown', { status: 'Outcome unknown', failed: true, error: 'Lost.' }],
  ['queued', { status: 'Outcome unknown', failed: false }],
  ['constructor', { status: 'Outcome unknown', failed: false }],
])('a request that is %s', (state, line) => {
  const sent = request(state, { error: 'Lost.' });
  expect(providerActionLine(sent, english, String)).toMatchObject(line);
});

test('the newest decided requests are listed, those without a readable time last', () => {
  const at = (day: number) => ({ requestId: `${day}`, createdAt: `2026-05-0${day}T10:00:00Z` });
  const requests = [
    request('done', { requestId: 'never', createdAt: 'soon' }),
    ...[1, 2, 3, 4].map((day) => request('done', at(day))),
    request('pending', at(9)),
  ];
  const keys = (limit?: number) =>
    recentProviderActions(requests, english, String, limit).map(({ key }) => key);
  expect(keys()).toEqual(['4', '3', '2', '1', 'never']);
  expect(keys(2)).toEqual(['4', '3']);
});

test.each([
  ['listMailboxes', 'List mailboxes'],
  ['purge__CDN-cache', 'Purge cdn cache'],
  ['!?', '!?'],
])('the tool "%s" reads "%s"', (tool, text) => {
  expect(humanizeToolName(tool)).toBe(text);
});
