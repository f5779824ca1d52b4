import { newView } from './create.ts';
import {
  GENERAL,
  type LayoutNode,
  MAX_VIEWS,
  type WorkbenchLayout,
  type WorkbenchTab,
  type WorkbenchView,
} from './records.ts';
import { panes, tabsOf } from './tree.ts';

export const layoutKey = (userId: string, orgId: string) =>
  `trellane-workbench:v1:${userId}:${orgId}`;

/** The website's view; one that was never opened has a new conversation. */
export const viewOf = (layout: WorkbenchLayout, siteId: string): WorkbenchView =>
  layout.views[siteId] ?? newView(siteId);

/** Puts the website's view on screen; a website that had none gets a new one. */
export function selectSite(layout: WorkbenchLayout, siteId: string): WorkbenchLayout {
  // The views stand in the order in which they were last chosen.
  const { [siteId]: view = newView(siteId), ...others } = layout.views;
  return { ...layout, selectedSite: siteId, views: withView(others, siteId, view) };
}

/** Adds or replaces a view. Where there are too many, the one that was chosen longest ago goes. */
function withView(
  views: WorkbenchLayout['views'],
  siteId: string,
  view: WorkbenchView,
): WorkbenchLayout['views'] {
  const next = { ...views, [siteId]: view };
  const oldest = Object.keys(next).find((key) => key !== GENERAL);
  if (Object.keys(next).length <= MAX_VIEWS || !oldest) return next;
  const { [oldest]: _, ...kept } = next;
  return kept;
}

/** Changes one view, on screen or not, and keeps its list of AI terminals. */
export function changeView(
  layout: WorkbenchLayout,
  siteId: string,
  update: (view: WorkbenchView) => WorkbenchView,
): WorkbenchLayout {
  const previous = viewOf(layout, siteId);
  const next = update(previous);
  const terminalConversations = mergeTerminalConversations(
    previous.terminalConversations ?? [],
    tabsOf(previous),
    tabsOf(next),
  );
  return { ...layout, views: withView(layout.views, siteId, { ...next, terminalConversations }) };
}

/** The AI terminals of the lists: each where it appeared first, as it was last. */
export function mergeTerminalConversations(
  ...lists: (readonly WorkbenchTab[])[]
): readonly WorkbenchTab[] {
  const known = new Map<string, WorkbenchTab>();
  for (const tab of lists.flat()) if (isTerminalConversation(tab)) known.set(tab.id, tab);
  return [...known.values()];
}

const isTerminalConversation = (tab: WorkbenchTab) =>
  tab.kind === 'terminal' &&
  (tab.terminalProgram === 'codex' || tab.terminalProgram === 'claude-code');

/** Gives every tab its conversation's present title; the very same record when none differs. */
export function syncChatTitles(
  layout: WorkbenchLayout,
  titles: ReadonlyMap<string, string>,
): WorkbenchLayout {
  const keys = Object.keys(layout.views);
  const views = mapChanged(Object.values(layout.views), (view) => {
    const root = retitle(view.root, titles);
    return root === view.root ? view : { ...view, root };
  });
  return views
    ? { ...layout, views: Object.fromEntries(views.map((view, index) => [keys[index], view])) }
    : layout;
}

function retitle(node: LayoutNode, titles: ReadonlyMap<string, string>): LayoutNode {
  if (node.kind === 'split') {
    const first = retitle(node.first, titles);
    const second = retitle(node.second, titles);
    return first === node.first && second === node.second ? node : { ...node, first, second };
  }
  const tabs = mapChanged(node.tabs, (tab) => {
    const title = tab.chatId ? titles.get(tab.chatId) : undefined;
    return title === undefined || title === tab.title ? tab : { ...tab, title };
  });
  return tabs ? { ...node, tabs } : node;
}

/** The mapped list, or nothing when every item stayed the same. */
function mapChanged<Item>(
  items: readonly Item[],
  map: (item: Item) => Item,
): readonly Item[] | undefined {
  const mapped = items.map(map);
  return mapped.some((item, index) => item !== items[index]) ? mapped : undefined;
}

/** The pane and the tab that the person works in. */
export function activeIn(layout: WorkbenchLayout) {
  const view = viewOf(layout, layout.selectedSite);
  const pane = panes(view.root).find(({ id }) => id === view.activePaneId);
  return { pane, tab: pane?.tabs.find(({ id }) => id === pane.activeTabId) };
}
