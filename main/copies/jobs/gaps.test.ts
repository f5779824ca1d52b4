import { expect, test } from 'vitest';
import { english } from '../../../locales/index.ts';
import { gapsOf } from './gaps.ts';

test('each gap is a sentence that the window knows in both languages', () => {
  const names = ['NAMES'];
  const gaps = [
    ...gapsOf({ places: null, unread: names, unreadFiles: 300, unreadRoutines: names }),
    ...gapsOf({ places: { folder: '/', elsewhere: [], beside: names, others: names } }),
  ];
  expect(gaps).toHaveLength(6);
  const known: readonly string[] = Object.values(english.problems);
  expect(
    gaps.filter(
      (gap) => !known.includes(gap.replace('NAMES', '{names}').replace('300', '{count}')),
    ),
  ).toEqual([]);
});
