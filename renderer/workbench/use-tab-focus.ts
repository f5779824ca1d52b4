import { useLayoutEffect, useRef } from 'react';
import { panes, viewOf, type WorkbenchLayout } from './layout/index.ts';
import { triggerId } from './panes/index.ts';

/** The active tab's button, the place where the focus goes when its own has gone. */
export function focusActiveTab(layout: WorkbenchLayout) {
  const { root, activePaneId } = viewOf(layout, layout.selectedSite);
  const pane = panes(root).find(({ id }) => id === activePaneId);
  if (pane) document.getElementById(triggerId(pane.activeTabId))?.focus();
}

/** Asks for the focus on the active tab as soon as the next layout is drawn. */
export function useTabFocus(layout: WorkbenchLayout) {
  const isWanted = useRef(false);
  useLayoutEffect(() => {
    if (!isWanted.current) return;
    isWanted.current = false;
    focusActiveTab(layout);
  }, [layout]);
  return () => {
    isWanted.current = true;
  };
}
