export {
  defaultTitles,
  initialLayout,
  newPane,
  newTab,
  newTerminalTab,
  newView,
  terminalTitle,
} from './create.ts';
export { changeView, layoutKey, selectSite, syncChatTitles, viewOf } from './layout.ts';
export {
  type Axis,
  COLUMN_WIDTH,
  clamp,
  clampColumn,
  clampRatio,
  GENERAL,
  type LayoutNode,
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
  removeTab,
  tabsOf,
  updateNode,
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
