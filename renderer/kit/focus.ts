import { useLayoutEffect, useRef } from 'react';

/** The first such element that can be seen. */
export const firstShown = (selector: string) =>
  [...document.querySelectorAll<HTMLElement>(selector)].find((element) =>
    element.checkVisibility({ visibilityProperty: true }),
  );

/** Focuses the first such element that can be seen, and tells whether there is one. */
export function focusShown(selector: string): boolean {
  const element = firstShown(selector);
  element?.focus();
  return element !== undefined;
}

/** Controls that are disabled while something is done lose the focus by that. They get it back, unless it went elsewhere. */
export function useKeptFocus(isBusy: boolean) {
  const holder = useRef<Element>(null);
  useLayoutEffect(() => {
    if (isBusy) {
      holder.current = document.activeElement;
      return;
    }
    const element = holder.current;
    holder.current = null;
    if (document.activeElement !== document.body || !(element instanceof HTMLElement)) return;
    if (element.isConnected) element.focus();
    // What was pressed is gone with the state that it ended: the person reads on from the heading.
    else focusShown('main h1[tabindex="-1"]');
  }, [isBusy]);
}
