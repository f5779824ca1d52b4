export { type Locale, loadTexts, locales } from '../../locales/index.ts';
export { defaultLocale, isLocale, resolveLocale } from './locale.ts';
export type { LabelKey, MessageKey, MessageValues } from './message-key.ts';
export { runningHereTexts } from './running-here.ts';
export { translate } from './translate.ts';
