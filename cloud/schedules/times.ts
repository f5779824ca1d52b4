import type { z } from 'zod';
import type { savedSchedule } from '../../shared/cloud/index.ts';
import { afterOneInterval, nextPlanned, nextWhenActive } from '../base/recurrence.ts';
import type { Row } from '../database/index.ts';
import { Refusal } from '../http/refusal.ts';

export type Saved = z.infer<typeof savedSchedule>;

export const PASSED = 'The time of this run has passed. Choose a later one.';

/**
 * How often a schedule runs as it is being saved, since when, and when next. Whoever changes something else than its times
 * doesn't put off its next run.
 */
export function timesOf(saved: Saved, known: Row<'schedules'> | undefined, now: Date) {
  const { startAt, enabled, cadence, timezone } = saved;
  const interval_hours = cadence === 'custom' ? (saved.hours ?? 24) : null;
  const recurrence = { cadence, interval_hours, timezone };
  const planned = known && enabled ? nextWhenActive(known, now) : known?.next_due;
  const isSameRhythm =
    known?.cadence === cadence &&
    known.interval_hours === interval_hours &&
    known.timezone === timezone;
  if (known && planned && !startAt && isSameRhythm)
    return { ...recurrence, starts_at: known.starts_at, next_due: planned };

  if (cadence === 'once' && !startAt && !planned) throw new Refusal(400, 'Choose when this runs.');
  const first = startAt ? new Date(startAt) : (planned ?? afterOneInterval(recurrence, now));
  const next = nextPlanned({ ...recurrence, starts_at: first }, now);
  if (!next) throw new Refusal(400, PASSED);
  return { ...recurrence, starts_at: first, next_due: next };
}
