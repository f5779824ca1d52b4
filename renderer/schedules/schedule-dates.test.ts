import { expect, test } from 'vitest';
import { localClock, scheduleDate } from './schedule-dates.ts';

test('a run is shown by the clocks of its own time zone, with another year where it is one', () => {
  const now = new Date('2026-06-01T12:00Z');
  expect(scheduleDate('2026-03-03T12:05:00Z', 'Europe/Kyiv', now)).toBe('3 Mar · 14:05');
  expect(scheduleDate('2026-12-31T23:30:00Z', 'Europe/Kyiv', now)).toBe('1 Jan, 2027 · 01:30');
  expect(scheduleDate('2026-03-03T00:00:00Z', 'UTC', now)).toBe('3 Mar · 00:00');
});

test('what a date field shows is the same moment when it is read', () => {
  const moment = new Date(2026, 0, 5, 7, 9);
  expect(localClock(moment)).toBe('2026-01-05T07:09');
  expect(new Date(localClock(moment))).toEqual(moment);
});
