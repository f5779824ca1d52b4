import { useSyncExternalStore } from 'react';

/** Which side panels have room: none, the left one, both. */
export type WindowSize = 'narrow' | 'medium' | 'wide';

const windowSize = (): WindowSize => {
  if (window.innerWidth < 900) return 'narrow';
  return window.innerWidth < 1200 ? 'medium' : 'wide';
};

function subscribe(listener: () => void) {
  window.addEventListener('resize', listener);
  return () => window.removeEventListener('resize', listener);
}

export const useWindowSize = () => useSyncExternalStore(subscribe, windowSize);
