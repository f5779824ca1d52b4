import { getLocale } from '../language/index.ts';

/** A moment as the clocks of that time zone show it, with the year where it isn't this one. */
export function scheduleDate(value: string | number | Date, timeZone: string, now = new Date()) {
  const locale = getLocale() === 'en' ? 'en-GB' : 'uk';
  const format = new Intl.DateTimeFormat(locale, {
    timeZone,
    year: 'numeric',
    month: 'short',
    day: 'numeric',
    hour: '2-digit',
    minute: '2-digit',
    hourCycle: 'h23',
  });
  const partsOf = (moment: Date) =>
    Object.fromEntries(format.formatToParts(moment).map((part) => [part.type, part.value]));
  const { day, month, year, hour, minute } = partsOf(new Date(value));
  const inYear = year === partsOf(now).year ? '' : `, ${year}`;
  return `${day} ${month}${inYear} · ${hour}:${minute}`;
}

/** How a date and time field shows a moment, by this computer's clock. */
export function localClock(moment: Date): string {
  const two = (value: number) => String(value).padStart(2, '0');
  return `${moment.getFullYear()}-${two(moment.getMonth() + 1)}-${two(moment.getDate())}T${two(moment.getHours())}:${two(moment.getMinutes())}`;
}
