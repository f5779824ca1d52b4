import { type Locale, locales } from '../../locales/index.ts';

export const defaultLocale: Locale = 'en';

export const isLocale = (value: unknown): value is Locale =>
  locales.some(({ code }) => code === value);

/** The language itself, or English for anything that is none. */
export const resolveLocale = (value: unknown): Locale => (isLocale(value) ? value : defaultLocale);
