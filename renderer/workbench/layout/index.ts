export { defaultTitles, initialLayout, newTab, newTerminalTab } from './create.ts';
export { activeIn, changeView, layoutKey, selectSite, syncChatTitles, viewOf } from './layout.ts';
export {
  type Axis,
  COLUMN_WIDTH,
  clamp,
  GENERAL,
  MAX_PANES,
  MAX_TABS,
  SPLIT_RATIO,
  type TabKind,
  type TerminalProgram,
  type WorkbenchLayout,
  type WorkbenchPane,
  type WorkbenchSplit,
  type WorkbenchTab,
  type WorkbenchView,
} from './records.ts';
export { restoreLayout } from './restore.ts';
export {
  embedsChat,
  findTerminalTab,
  geometry,
  panes,
  type Rectangle,
  tabsOf,
  WHOLE_AREA,
} from './tree.ts';
export {
  closeTab,
  moveTab,
  openTab,
  openTerminalTabs,
  patchTab,
  resizeSplit,
  selectTab,
  splitPane,
} from './view.ts';
