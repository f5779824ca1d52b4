import { useEffect, useState } from 'react';
import { focusShown } from '../kit/index.ts';
import type { WorkbenchLayout } from './layout/index.ts';
import { useWindowSize } from './use-window-size.ts';

/**
 * The two side panels, and the drawers that stand in for them where the window has no room. Whether a
 * panel is open is part of the stored layout; a drawer is open for the moment.
 */
export function useSidePanels(
  layout: WorkbenchLayout,
  update: (change: (layout: WorkbenchLayout) => WorkbenchLayout) => void,
  focusAfterChange: (focus: () => void) => void,
) {
  const size = useWindowSize();
  const [leftDrawer, setLeftDrawer] = useState(false);
  const [rightDrawer, setRightDrawer] = useState(false);

  useEffect(() => {
    if (size !== 'narrow') setLeftDrawer(false);
    if (size === 'wide') setRightDrawer(false);
  }, [size]);

  const focusToggle = (side: 'navigation' | 'context') =>
    focusShown(`[data-ui-action="toggle-${side}"]`);

  function closeRightDrawer() {
    setRightDrawer(false);
    focusToggle('context');
  }

  /** The button that was pressed can go with its panel; the one that brings the panel back gets the focus. */
  function togglePanel(side: 'navigation' | 'context') {
    const field = side === 'navigation' ? 'leftOpen' : 'rightOpen';
    update((current) => ({ ...current, [field]: !current[field] }));
    focusAfterChange(() => focusToggle(side));
  }

  return {
    leftPanel: size !== 'narrow' && layout.leftOpen,
    rightPanel: size === 'wide' && layout.rightOpen,
    leftDrawer: size === 'narrow' && leftDrawer,
    rightDrawer: size !== 'wide' && rightDrawer,
    setLeftDrawer,
    closeRightDrawer,
    closeDrawers() {
      setLeftDrawer(false);
      setRightDrawer(false);
    },
    toggleLeft() {
      if (size === 'narrow') setLeftDrawer((open) => !open);
      else togglePanel('navigation');
    },
    toggleRight() {
      if (size === 'wide') togglePanel('context');
      else if (rightDrawer) closeRightDrawer();
      else setRightDrawer(true);
    },
    /** Shows the right side wherever it is now. */
    revealRight() {
      if (size !== 'wide') setRightDrawer(true);
      else update((current) => (current.rightOpen ? current : { ...current, rightOpen: true }));
    },
  };
}
