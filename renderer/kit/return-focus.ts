import { useRef } from 'react';
import { currentPlace, returnFocus } from './kept-focus.ts';

type FocusHandler = (event: Event) => void;

/**
 * Gives the focus back to the element that had it when a dialog opened, or to what is left of its place. The primitives
 * do so only for a dialog with a trigger of its own; most here are opened by state.
 */
export function useReturnFocus({
  onOpenAutoFocus,
  onCloseAutoFocus,
}: {
  onOpenAutoFocus?: FocusHandler;
  onCloseAutoFocus?: FocusHandler;
}) {
  const opener = useRef<ReturnType<typeof currentPlace>>(undefined);
  return {
    onOpenAutoFocus(event: Event) {
      opener.current = currentPlace();
      onOpenAutoFocus?.(event);
    },
    onCloseAutoFocus(event: Event) {
      onCloseAutoFocus?.(event);
      const place = opener.current;
      opener.current = undefined;
      if (event.defaultPrevented || !place) return;
      event.preventDefault();
      returnFocus(place);
    },
  };
}
