/** Focuses the first element that is shown on screen; nothing when none is. */
export function focusShown(selector: string): boolean {
  for (const element of document.querySelectorAll<HTMLElement>(selector)) {
    if (!element.checkVisibility({ visibilityProperty: true })) continue;
    element.focus();
    return true;
  }
  return false;
}
