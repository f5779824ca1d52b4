import { expect, test } from 'vitest';
import { localClock } from './schedule-dates.ts';

test('what a date field shows is the same moment when it is read', () => {
  const moment = new Date(2026, 0, 5, 7, 9);
  expect(localClock(moment)).toBe('2026-01-05T07:09');
  expect(new Date(localClock(moment))).toEqual(moment);
});
