import { useLayoutEffect, useRef } from 'react';
import { panes, viewOf, type WorkbenchLayout } from './layout/index.ts';
import { surfaceId, triggerId } from './panes/index.ts';

type Focus = (layout: WorkbenchLayout) => void;

function activeTabId(layout: WorkbenchLayout) {
  const { root, activePaneId } = viewOf(layout, layout.selectedSite);
  return panes(root).find(({ id }) => id === activePaneId)?.activeTabId ?? '';
}

/** The active tab's button, the place where the focus goes when its own has gone. */
export const focusActiveTab: Focus = (layout) =>
  document.getElementById(triggerId(activeTabId(layout)))?.focus();

/** The text field of what the active tab shows, so that a person can write on; else the whole of it. */
export const focusActiveSurface: Focus = (layout) => {
  const surface = document.getElementById(surfaceId(activeTabId(layout)));
  const field = surface?.querySelector('textarea');
  (field?.checkVisibility() ? field : surface)?.focus();
};

/** Moves the focus as soon as the change under way is drawn. */
export function useFocusAfterChange(layout: WorkbenchLayout) {
  const wanted = useRef<Focus>(undefined);
  useLayoutEffect(() => {
    wanted.current?.(layout);
    wanted.current = undefined;
  });
  return (focus: Focus) => {
    wanted.current = focus;
  };
}
