// @vitest-environment jsdom
import { afterEach, beforeAll, expect, test } from 'vitest';
import { loadTexts } from '../../shared/texts/index.ts';
import { applyLanguage } from '../language/index.ts';
import { formatAge, formatDate, formatDateTime, formatDateWithAge, scheduleDate } from './dates.ts';
import { optionGroups } from './select.tsx';

const now = new Date(2025, 2, 5, 14, 7).getTime();
const MINUTE = 60_000;

beforeAll(() => loadTexts('uk'));
afterEach(() => applyLanguage(null));

test.each([
  [-0.5, 'just now'],
  [-1, '1 minute ago'],
  [-59, '59 minutes ago'],
  [-(23 * 60 + 59), '23 hours ago'],
  [-36 * 60, '1 day ago'],
  [-400 * 1440, '400 days ago'],
  [120, 'in 2 hours'],
])('an age of %s minutes', (minutes, text) => {
  expect(formatAge(now + minutes * MINUTE, now)).toBe(text);
});

test('dates in English and in another language', () => {
  expect(formatDate(now)).toBe('5 Mar, 2025');
  expect(formatDateWithAge(now - 2 * MINUTE, now)).toBe('5 Mar, 2025 (2 minutes ago)');
  applyLanguage('someone', 'uk');
  expect(formatDateTime(now)).toBe('5 бер. 2025 р. · 14:07');
  expect(formatAge(now, now)).toBe('зараз');
  expect(formatAge(now - 1440 * MINUTE, now)).toBe('учора');
});

test('a run is shown by the clocks of its own time zone, with another year where it is one', () => {
  const now = new Date('2026-06-01T12:00Z');
  expect(scheduleDate('2026-03-03T12:05:00Z', 'Europe/Kyiv', now)).toBe('3 Mar · 14:05');
  expect(scheduleDate('2026-12-31T23:30:00Z', 'Europe/Kyiv', now)).toBe('1 Jan, 2027 · 01:30');
  expect(scheduleDate('2026-03-03T00:00:00Z', 'UTC', now)).toBe('3 Mar · 00:00');
});

test.each([undefined, null, '', 'soon'])('no date in %j', (value) => {
  for (const format of [formatDate, formatDateTime, formatAge, formatDateWithAge])
    expect(format(value)).toBe('');
});

test('options keep their order within groups, groups that of their first option', () => {
  const option = (value: string, group?: string) => ({ value, label: value, group });
  const groups = optionGroups([option('1', 'B'), option('2', 'A'), option('3', 'B'), option('4')]);
  expect(groups.map(([name, members]) => [name, members.map(({ value }) => value)])).toEqual([
    ['B', ['1', '3']],
    ['A', ['2']],
    ['', ['4']],
  ]);
});
