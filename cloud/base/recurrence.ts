import { Temporal } from 'temporal-polyfill';
import type { Cadence } from '../../shared/cloud/index.ts';

export interface Recurrence {
  cadence: Cadence;
  interval_hours: number | null;
  timezone: string;
  /** The first run. */
  starts_at: Date;
}

/** What is neither one run, a month of the calendar nor of somebody's own length says here how long it is. */
const HOURS: Record<Exclude<Cadence, 'once' | 'monthly' | 'custom'>, number> = {
  daily: 24,
  weekly: 168,
};

/**
 * The first run after that moment, or null when there is none. Intervals are elapsed time, whatever the clocks do. A
 * month is one of the calendar: the first run's day and local time, or the last day of a shorter month.
 */
export function nextRun(recurrence: Recurrence, after: Date): Date | null {
  const { cadence, interval_hours, starts_at } = recurrence;
  if (starts_at > after) return starts_at;
  switch (cadence) {
    case 'once':
      return null;
    case 'monthly':
      return nextMonth(recurrence, after);
    default: {
      const hours = cadence === 'custom' ? (interval_hours ?? 24) : HOURS[cadence];
      const interval = hours * 3_600_000;
      const passed = Math.floor((+after - +starts_at) / interval);
      return new Date(+starts_at + (passed + 1) * interval);
    }
  }
}

/** The first run of work that repeats, where nobody chose one. */
export const afterOneInterval = (recurrence: Omit<Recurrence, 'starts_at'>, now: Date): Date =>
  nextRun({ ...recurrence, starts_at: now }, now) ?? now;

/** A run within this minute may have been chosen a moment ago. */
const MINUTE = 60_000;

/** When work begins that somebody plans now, with the first run that they chose; null when that was to be the only one. */
export const nextPlanned = (recurrence: Recurrence, now: Date): Date | null =>
  nextRun(recurrence, recurrence.cadence === 'once' ? new Date(+now - MINUTE) : now);

/**
 * The next run of a schedule that is to go on. What was due while it was paused is not made up for: null, when it was to
 * run only once.
 */
export function nextWhenActive(
  schedule: Recurrence & { status: 'active' | 'paused'; next_due: Date | null },
  now: Date,
): Date | null {
  const { status, next_due } = schedule;
  const isMissed = status === 'paused' && next_due && next_due < now;
  return isMissed ? nextRun(schedule, now) : next_due;
}

function nextMonth({ starts_at, timezone }: Recurrence, after: Date): Date {
  const first = zoned(starts_at, timezone);
  const months = first.until(zoned(after, timezone), { largestUnit: 'month' }).months;
  // Counted from the first run each time, so that a short month doesn't move the later ones.
  for (let ahead = months; ; ahead += 1) {
    const run = new Date(first.add({ months: ahead }).epochMilliseconds);
    if (run > after) return run;
  }
}

const zoned = (instant: Date, timezone: string) =>
  Temporal.Instant.fromEpochMilliseconds(+instant).toZonedDateTimeISO(timezone);
