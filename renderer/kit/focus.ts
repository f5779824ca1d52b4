/** The first such element that can be seen. */
export const firstShown = (selector: string, within: ParentNode = document) =>
  [...within.querySelectorAll<HTMLElement>(selector)].find((element) =>
    element.checkVisibility({ visibilityProperty: true }),
  );

/** Focuses the first such element that can be seen, and tells whether there is one. */
export function focusShown(selector: string): boolean {
  const element = firstShown(selector);
  element?.focus();
  return element !== undefined;
}
