import { useSyncExternalStore } from 'react';
import { getLocale, subscribeLanguage, t } from './store.ts';

/** Draws the component again whenever the language changes. */
export const useLocale = () => useSyncExternalStore(subscribeLanguage, getLocale);

/** `t` for a component that shows texts: it is drawn again whenever the language changes. */
export function useT() {
  useLocale();
  return t;
}
