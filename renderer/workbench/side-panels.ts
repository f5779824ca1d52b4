import { focusShown } from '../kit/index.ts';
import type { WindowSize } from './use-window-size.ts';
import type { WorkbenchState, WorkbenchStore } from './workbench-store.ts';

type Side = 'navigation' | 'context';

const focusToggle = (side: Side) => focusShown(`[data-ui-action="toggle-${side}"]`);

/** Which of them are on screen. */
export const shownSides = (
  { layout, leftDrawer, rightDrawer }: WorkbenchState,
  size: WindowSize,
) => ({
  leftPanel: size !== 'narrow' && layout.leftOpen,
  rightPanel: size === 'wide' && layout.rightOpen,
  leftDrawer: size === 'narrow' && leftDrawer,
  rightDrawer: size !== 'wide' && rightDrawer,
});

/**
 * The two side panels, and the drawers that stand in for them where the window has no room. Whether a
 * panel is open is part of the stored layout; a drawer is open for the moment.
 */
export class SidePanels {
  private readonly workbench: WorkbenchStore;

  constructor(workbench: WorkbenchStore) {
    this.workbench = workbench;
  }

  /** A drawer that has become a panel doesn't open by itself the next time. */
  resized() {
    const { size } = this.workbench.around;
    if (size !== 'narrow') this.setLeftDrawer(false);
    if (size === 'wide') this.workbench.change({ rightDrawer: false });
  }

  setLeftDrawer = (leftDrawer: boolean) => this.workbench.change({ leftDrawer });

  closeDrawers() {
    this.workbench.change({ leftDrawer: false, rightDrawer: false });
  }

  closeRightDrawer = () => {
    this.workbench.change({ rightDrawer: false });
    focusToggle('context');
  };

  /** Leaves the list of what is in it. */
  foldRightDrawer = () => this.workbench.change({ rightDrawer: 'brief' });

  toggleLeft = () => {
    if (this.workbench.around.size !== 'narrow') return this.togglePanel('navigation');
    this.setLeftDrawer(!this.workbench.getState().leftDrawer);
  };

  toggleRight = () => {
    if (this.workbench.around.size === 'wide') return this.togglePanel('context');
    if (this.workbench.getState().rightDrawer) this.closeRightDrawer();
    else this.workbench.change({ rightDrawer: 'whole' });
  };

  /** Shows the right side wherever it is now. */
  revealRight = (isAskedFor: boolean) => {
    const { rightDrawer } = this.workbench.getState();
    if (this.workbench.around.size !== 'wide')
      this.workbench.change({ rightDrawer: isAskedFor ? 'whole' : rightDrawer || 'brief' });
    else if (!this.workbench.getState().layout.rightOpen)
      this.workbench.update((layout) => ({ ...layout, rightOpen: true }));
  };

  /** The button that was pressed can go with its panel; the one that brings the panel back gets the focus. */
  private togglePanel(side: Side) {
    const field = side === 'navigation' ? 'leftOpen' : 'rightOpen';
    this.workbench.update((layout) => ({ ...layout, [field]: !layout[field] }));
    this.workbench.focusAfterChange(() => focusToggle(side));
  }
}
