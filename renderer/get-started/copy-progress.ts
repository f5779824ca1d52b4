/*
 * Turns counts, sizes and remaining seconds into short texts in the person's language.
 */
import { getLocale, t } from '../language/index.ts';

const UNITS = [
  ['GB', 1024 ** 3],
  ['MB', 1024 ** 2],
  ['KB', 1024],
] as const;

export const countOf = (value: number) => new Intl.NumberFormat(getLocale()).format(value);

/** A size as people compare it. */
export function cloneBytes(bytes: number): string {
  // Units run from large to small, so the first that fits wins. Less than 1024 bytes falls back to
  // KB: 512 gives 0.5 KB.
  const [unit, size] = UNITS.find(([, least]) => bytes >= least) ?? UNITS[2];
  const number = new Intl.NumberFormat(getLocale(), { maximumFractionDigits: 1 });
  return `${number.format(bytes / size)} ${unit}`;
}

/** How long it will still take, roughly. */
export function cloneTimeLeft(seconds: number | null): string {
  if (seconds === null) return t('common.ownedTimeRemainingNotKnownYet32');
  if (seconds < 60) return t('common.ownedLessThanAMinuteLeft33');
  // Rounded before the comparison: 3,580 seconds become 60 minutes and read as 1 hour 0 minutes,
  // never as 60 minutes.
  const minutes = Math.round(seconds / 60);
  if (minutes < 60) return t('common.cloneprogressAboutTemplate48', { value1: String(minutes) });
  return t('common.cloneprogressAboutTemplate49', {
    value1: String(Math.floor(minutes / 60)),
    value2: String(minutes % 60),
  });
}
