import { type RefObject, useEffect, useRef } from 'react';

/** Tells an answer that comes late whether the screen that asked is still there. */
export function useIsOpen(): Readonly<RefObject<boolean>> {
  const isOpen = useRef(true);
  useEffect(() => {
    isOpen.current = true;
    return () => {
      isOpen.current = false;
    };
  }, []);
  return isOpen;
}
