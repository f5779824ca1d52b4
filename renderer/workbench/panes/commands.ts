import type { Axis, TabKind, WorkbenchTab } from '../layout/index.ts';

/** What a person can do at the panes; the owner of the layout carries it out. */
export type PaneCommands = {
  onSelect: (paneId: string, tabId: string) => void;
  onClose: (tab: WorkbenchTab) => void;
  /** Opens a new tab in the active pane. */
  onOpen: (kind: Exclude<TabKind, 'skill'>) => void;
  /** Splits the active pane. */
  onSplit: (axis: Axis) => void;
  /** Without a tab to stand before, the tab goes to the pane's end. */
  onMove: (tabId: string, paneId: string, beforeTabId?: string) => void;
  onResize: (splitId: string, ratio: number) => void;
  onToggleNavigation: () => void;
  onToggleContext: () => void;
  onCommand: () => void;
};
