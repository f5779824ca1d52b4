/*
 * Pins down when scheduled work runs next. One table drives nextRun with a cadence, a timezone,
 * the first run, the moment to search after and the expected answer; a separate test covers
 * afterOneInterval. The cases show that a run at the given moment itself doesn't count, and that
 * months are counted from the first run.
 */
import { expect, test } from 'vitest';
import type { Cadence } from '../../shared/cloud/index.ts';
import { afterOneInterval, nextRun } from './recurrence.ts';

const at = (text: string) => new Date(text);

test.each<[string, Cadence, string, string, string, string | null]>([
  [
    'before the first run',
    'once',
    'UTC',
    '2026-03-01T09:00Z',
    '2026-02-01T00:00Z',
    '2026-03-01T09:00Z',
  ],
  ['once it has run', 'once', 'UTC', '2026-03-01T09:00Z', '2026-03-01T09:00Z', null],
  // Kyiv's clocks go forward on 29 March: a day stays 24 hours, a month keeps its local time.
  [
    'a day over a clock change',
    'daily',
    'Europe/Kyiv',
    '2026-03-28T07:00Z',
    '2026-03-28T07:00Z',
    '2026-03-29T07:00Z',
  ],
  [
    'a month over a clock change',
    'monthly',
    'Europe/Kyiv',
    '2026-03-15T07:00Z',
    '2026-03-15T07:00Z',
    '2026-04-15T06:00Z',
  ],
  [
    'the end of January',
    'monthly',
    'UTC',
    '2026-01-31T09:00Z',
    '2026-01-31T09:00Z',
    '2026-02-28T09:00Z',
  ],
  [
    'after a short month',
    'monthly',
    'UTC',
    '2026-01-31T09:00Z',
    '2026-02-28T09:00Z',
    '2026-03-31T09:00Z',
  ],
  [
    'a week without anybody',
    'daily',
    'UTC',
    '2026-01-01T09:00Z',
    '2026-01-08T10:00Z',
    '2026-01-09T09:00Z',
  ],
])('%s: %s', (_, cadence, timezone, start, after, next) => {
  const recurrence = { cadence, timezone, interval_hours: null, starts_at: at(start) };
  // A null in the table passes through the && unchanged, so it expects that no run is left.
  expect(nextRun(recurrence, at(after))).toEqual(next && at(next));
});

test('a custom interval starts after itself', () => {
  const now = at('2026-05-01T12:00Z');
  const recurrence = { cadence: 'custom' as const, timezone: 'UTC', interval_hours: 36 };
  // The first run is set to now, so no interval has passed and one is added: noon on 1 May plus 36
  // hours is midnight on 3 May.
  expect(afterOneInterval(recurrence, now)).toEqual(at('2026-05-03T00:00Z'));
});
