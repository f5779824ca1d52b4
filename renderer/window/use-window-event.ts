import { useEffect, useEffectEvent } from 'react';

/** Hears an event that another screen raises on the window, always with the latest state. */
export function useWindowEvent<Detail>(name: string, onEvent: (detail: Detail) => void) {
  const listener = useEffectEvent(onEvent);
  useEffect(() => {
    const hear = (event: Event) => listener((event as CustomEvent<Detail>).detail);
    window.addEventListener(name, hear);
    return () => window.removeEventListener(name, hear);
  }, [name]);
}
