/*
 * Turns moments into short texts in the window's language: English is mostly put together by hand,
 * other languages are left to `Intl`. Apart from `scheduleDate`, the formatters pass their value
 * through `readDate` first and answer what it can't read with an empty text. The language is asked
 * for at each call, so a text that was already made doesn't follow a later change.
 */
import { getLocale } from '../language/index.ts';

/** A date, a date text or milliseconds since 1970. Nothing or an unreadable value gives an empty text. */
type DateValue = Date | string | number | null | undefined;

const MINUTES_A_DAY = 1440;

/**
 * Indexed by `getMonth()`, which counts from 0, so the order matters.
 */
export const months = [
  'Jan',
  'Feb',
  'Mar',
  'Apr',
  'May',
  'Jun',
  'Jul',
  'Aug',
  'Sep',
  'Oct',
  'Nov',
  'Dec',
] as const;

export function formatDate(value: DateValue): string {
  const date = readDate(value);
  if (!date) return '';
  const locale = getLocale();
  if (locale === 'en') return `${date.getDate()} ${months[date.getMonth()]}, ${date.getFullYear()}`;
  return new Intl.DateTimeFormat(locale, {
    day: 'numeric',
    month: 'short',
    year: 'numeric',
  }).format(date);
}

export function formatDateTime(value: DateValue): string {
  const date = readDate(value);
  if (!date) return '';
  // In English the clock follows the computer: many who read English write 24 hours.
  const locale = getLocale() === 'en' ? undefined : getLocale();
  const time = new Intl.DateTimeFormat(locale, { hour: 'numeric', minute: '2-digit' });
  return `${formatDate(date)} · ${time.format(date)}`;
}

/** A moment as the clocks of that time zone show it, with the year where it isn't this one. */
export function scheduleDate(value: string | number | Date, timeZone: string, now = new Date()) {
  const locale = getLocale() === 'en' ? 'en-GB' : 'uk';
  // With "h23" midnight is 00:00, never 24:00.
  const format = new Intl.DateTimeFormat(locale, {
    timeZone,
    year: 'numeric',
    month: 'short',
    day: 'numeric',
    hour: '2-digit',
    minute: '2-digit',
    hourCycle: 'h23',
  });
  // Keyed by the kind of part, so the caller sets the order. The separators all share the key
  // `literal`, and only the last of them survives, which nobody reads.
  const partsOf = (moment: Date) =>
    Object.fromEntries(format.formatToParts(moment).map((part) => [part.type, part.value]));
  // Both years are read in the given zone: 31 December 23:30 UTC is already the next year in a
  // zone two hours ahead. An unreadable value throws a RangeError here instead of giving an empty
  // text.
  const { day, month, year, hour, minute } = partsOf(new Date(value));
  const inYear = year === partsOf(now).year ? '' : `, ${year}`;
  return `${day} ${month}${inYear} · ${hour}:${minute}`;
}

/** How long ago, or how far ahead. */
export function formatAge(value: DateValue, now: Date | number = Date.now()): string {
  const date = readDate(value);
  if (!date) return '';
  const difference = Number(now) - date.getTime();
  // Whole minutes, rounded down, whichever side of now: 90 seconds give 1 minute, 59 seconds give
  // 0 and so "just now", even when they lie ahead.
  const [amount, unit] = largestUnit(Math.floor(Math.abs(difference) / 60_000));
  const locale = getLocale();
  // `Intl` takes the past as negative. With "auto" it may choose a word such as "yesterday" over a
  // number.
  if (locale !== 'en')
    return new Intl.RelativeTimeFormat(locale, { numeric: 'auto' }).format(
      difference >= 0 ? -amount : amount,
      unit,
    );
  if (unit === 'second') return 'just now';
  const span = `${amount} ${unit}${amount === 1 ? '' : 's'}`;
  return difference >= 0 ? `${span} ago` : `in ${span}`;
}

export function formatDateWithAge(value: DateValue, now?: Date | number): string {
  const date = readDate(value);
  return date ? `${formatDate(date)} (${formatAge(date, now)})` : '';
}

/**
 * Null has to be caught before `new Date`, which would read it as 1970. The number 0 does mean
 * 1970 and passes.
 */
function readDate(value: DateValue): Date | undefined {
  if (value === null || value === undefined || value === '') return undefined;
  const date = value instanceof Date ? value : new Date(value);
  return Number.isNaN(date.getTime()) ? undefined : date;
}

/**
 * Rounds down within each unit: 1439 minutes are 23 hours, 1440 are 1 day, 2879 still 1 day. Days
 * are the largest unit, however long ago it was.
 */
function largestUnit(minutes: number) {
  if (minutes < 1) return [0, 'second'] as const;
  if (minutes < 60) return [minutes, 'minute'] as const;
  if (minutes < MINUTES_A_DAY) return [Math.floor(minutes / 60), 'hour'] as const;
  return [Math.floor(minutes / MINUTES_A_DAY), 'day'] as const;
}
