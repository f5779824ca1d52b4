import { defaultTitles, newPane } from './create.ts';
import {
  type Axis,
  clampRatio,
  type LayoutNode,
  MAX_PANES,
  MAX_TABS,
  type WorkbenchPane,
  type WorkbenchTab,
  type WorkbenchView,
} from './records.ts';
import {
  findTerminalTab,
  panes,
  programOf,
  removeTab,
  removeTabFromPane,
  tabsOf,
  updateNode,
} from './tree.ts';

// Each operation takes a view and gives the changed one; what it does not touch stays shared.

/** Selects the tab that already shows the same thing, else adds the tab to the active pane. */
export function openTab(view: WorkbenchView, tab: WorkbenchTab): WorkbenchView {
  const all = panes(view.root);
  for (const pane of all) {
    const open = pane.tabs.find((item) => showsSame(item, tab));
    if (open) return selectTab(view, pane.id, open.id);
  }
  const target = all.find((pane) => pane.id === view.activePaneId) ?? all[0];
  if (!target) return view;
  return {
    ...view,
    activePaneId: target.id,
    root: updatePane(view.root, target.id, (pane) => ({
      ...pane,
      tabs: [...pane.tabs, tab],
      activeTabId: tab.id,
    })),
  };
}

function showsSame(open: WorkbenchTab, wanted: WorkbenchTab): boolean {
  if (open.id === wanted.id) return true;
  if (wanted.chatId) return open.chatId === wanted.chatId;
  if (wanted.kind === 'skill' && wanted.skillId) return open.skillId === wanted.skillId;
  if (wanted.kind === 'context' && wanted.documentPath)
    return open.documentPath === wanted.documentPath;
  return false;
}

/** Makes the pane active, and the tab its active one when the pane holds it. */
export const selectTab = (view: WorkbenchView, paneId: string, tabId: string): WorkbenchView => ({
  ...view,
  activePaneId: paneId,
  root: updatePane(view.root, paneId, (pane) =>
    pane.tabs.some((tab) => tab.id === tabId) ? { ...pane, activeTabId: tabId } : pane,
  ),
});

export function patchTab(
  view: WorkbenchView,
  tabId: string,
  fields: Partial<WorkbenchTab>,
): WorkbenchView {
  const owner = paneOf(view, tabId);
  if (!owner) return view;
  return {
    ...view,
    root: updatePane(view.root, owner.id, (pane) => ({
      ...pane,
      tabs: pane.tabs.map((tab) => (tab.id === tabId ? { ...tab, ...fields } : tab)),
    })),
  };
}

/** Closes the tab; a view without tabs gets a new conversation. */
export function closeTab(view: WorkbenchView, tabId: string, siteId: string): WorkbenchView {
  return withRoot(view, removeTab(view.root, tabId) ?? newPane(siteId));
}

/** Puts a new pane beside the active one and selects it. At four panes, or 32 tabs, nothing changes. */
export function splitPane(view: WorkbenchView, axis: Axis, siteId: string): WorkbenchView {
  if (panes(view.root).length >= MAX_PANES || tabsOf(view).length >= MAX_TABS) return view;
  const second = newPane(siteId);
  return {
    ...view,
    activePaneId: second.id,
    root: updateNode(view.root, view.activePaneId, (first) => ({
      kind: 'split',
      id: crypto.randomUUID(),
      axis,
      ratio: 0.5,
      first,
      second,
    })),
  };
}

/** Moves the tab before another one of the target pane, or to its end, and selects it there. */
export function moveTab(
  view: WorkbenchView,
  tabId: string,
  targetPaneId: string,
  beforeTabId?: string,
): WorkbenchView {
  const source = paneOf(view, tabId);
  const target = panes(view.root).find((pane) => pane.id === targetPaneId);
  const tab = source?.tabs.find((item) => item.id === tabId);
  if (!source || !target || !tab || beforeTabId === tabId) return view;

  const others = target.tabs.filter((item) => item.id !== tabId);
  const before = others.findIndex((item) => item.id === beforeTabId);
  const tabs = others.toSpliced(before < 0 ? others.length : before, 0, tab);
  const placed = updatePane(view.root, target.id, (pane) => ({
    ...pane,
    tabs,
    activeTabId: tabId,
  }));
  const root = source === target ? placed : removeTabFromPane(placed, source.id, tabId);
  return { ...view, activePaneId: target.id, root: root ?? placed };
}

export const resizeSplit = (
  view: WorkbenchView,
  splitId: string,
  ratio: number,
): WorkbenchView => ({
  ...view,
  root: updateNode(view.root, splitId, (node) =>
    node.kind === 'split' ? { ...node, ratio: clampRatio(ratio) } : node,
  ),
});

/** Opens each terminal, or selects the open one of the same program. */
export function openTerminalTabs(
  view: WorkbenchView,
  tabs: readonly WorkbenchTab[],
): WorkbenchView {
  return tabs.reduce((current, wanted) => {
    const program = programOf(wanted);
    const found = findTerminalTab(current, program);
    if (!found) return openTab(current, wanted);
    const unnamed = found.tab.title === defaultTitles.terminal && program === 'shell';
    const named = unnamed ? patchTab(current, found.tab.id, { title: wanted.title }) : current;
    return selectTab(named, found.pane.id, found.tab.id);
  }, view);
}

const paneOf = (view: WorkbenchView, tabId: string): WorkbenchPane | undefined =>
  panes(view.root).find((pane) => pane.tabs.some((tab) => tab.id === tabId));

const updatePane = (
  root: LayoutNode,
  id: string,
  update: (pane: WorkbenchPane) => WorkbenchPane,
): LayoutNode => updateNode(root, id, (node) => (node.kind === 'pane' ? update(node) : node));

function withRoot(view: WorkbenchView, root: LayoutNode): WorkbenchView {
  const all = panes(root);
  const active = all.find((pane) => pane.id === view.activePaneId) ?? all[0];
  return { ...view, root, activePaneId: active?.id ?? view.activePaneId };
}
