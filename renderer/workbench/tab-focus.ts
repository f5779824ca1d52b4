import { focusShown } from '../kit/index.ts';
import { activeIn, type WorkbenchLayout } from './layout/index.ts';
import { focusSurface, triggerId } from './panes/index.ts';

export type Focus = (layout: WorkbenchLayout) => void;

const activeTabId = (layout: WorkbenchLayout) => activeIn(layout).tab?.id ?? '';

/** The active tab's button, the place where the focus goes when its own has gone. */
export const focusActiveTab: Focus = (layout) =>
  document.getElementById(triggerId(activeTabId(layout)))?.focus();

export const focusActiveSurface: Focus = (layout) => focusSurface(activeTabId(layout));

/** Gives the focus back; to the page or the tab on screen when the element is no longer to be seen. */
export function restoreFocus(
  element: Element | null,
  layout: WorkbenchLayout,
  otherwise = focusActiveTab,
) {
  const isSeen = element?.checkVisibility({ visibilityProperty: true });
  if (element instanceof HTMLElement && element !== document.body && isSeen) {
    element.focus();
    if (document.activeElement === element) return;
  }
  if (!focusShown('.management-page h1') && !focusShown('.page-name')) otherwise(layout);
}

/** For changes that can hide or remove the very element that has the focus. */
export const keepFocus: Focus = (layout) => restoreFocus(document.activeElement, layout);
