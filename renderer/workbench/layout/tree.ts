import type {
  LayoutNode,
  TerminalProgram,
  WorkbenchPane,
  WorkbenchSplit,
  WorkbenchTab,
  WorkbenchView,
} from './records.ts';

/** In percent of the area that holds the panes. */
export type Rectangle = { x: number; y: number; width: number; height: number };

type Geometry = {
  panes: { pane: WorkbenchPane; rect: Rectangle }[];
  splits: { split: WorkbenchSplit; rect: Rectangle }[];
};

export const WHOLE_AREA: Rectangle = { x: 0, y: 0, width: 100, height: 100 };

/** The panes in the order in which the interface numbers them. */
export const panes = (node: LayoutNode): WorkbenchPane[] =>
  node.kind === 'pane' ? [node] : [...panes(node.first), ...panes(node.second)];

export const tabsOf = (view: WorkbenchView): WorkbenchTab[] =>
  panes(view.root).flatMap((pane) => pane.tabs);

/** The tree with one node replaced. */
export function updateNode(
  node: LayoutNode,
  id: string,
  update: (node: LayoutNode) => LayoutNode,
): LayoutNode {
  if (node.id === id) return update(node);
  if (node.kind === 'pane') return node;
  const first = updateNode(node.first, id, update);
  const second = updateNode(node.second, id, update);
  return first === node.first && second === node.second ? node : { ...node, first, second };
}

/** Where every pane and split lies; a split stands before the splits inside it. */
export function geometry(node: LayoutNode, rect = WHOLE_AREA): Geometry {
  if (node.kind === 'pane') return { panes: [{ pane: node, rect }], splits: [] };
  const [firstRect, secondRect] = divide(node, rect);
  const first = geometry(node.first, firstRect);
  const second = geometry(node.second, secondRect);
  return {
    panes: [...first.panes, ...second.panes],
    splits: [{ split: node, rect }, ...first.splits, ...second.splits],
  };
}

function divide({ axis, ratio }: WorkbenchSplit, rect: Rectangle): [Rectangle, Rectangle] {
  const { x, y, width, height } = rect;
  return axis === 'horizontal'
    ? [
        { ...rect, width: width * ratio },
        { ...rect, x: x + width * ratio, width: width * (1 - ratio) },
      ]
    : [
        { ...rect, height: height * ratio },
        { ...rect, y: y + height * ratio, height: height * (1 - ratio) },
      ];
}

/** The tree without the tab; nothing when no tab is left. An emptied pane leaves its place to its sibling. */
export const removeTab = (node: LayoutNode, tabId: string) => remove(node, tabId, () => true);

/** As `removeTab`, in that one pane only. */
export const removeTabFromPane = (node: LayoutNode, paneId: string, tabId: string) =>
  remove(node, tabId, (pane) => pane.id === paneId);

function remove(
  node: LayoutNode,
  tabId: string,
  concerns: (pane: WorkbenchPane) => boolean,
): LayoutNode | undefined {
  if (node.kind === 'pane') return concerns(node) ? withoutTab(node, tabId) : node;
  const first = remove(node.first, tabId, concerns);
  const second = remove(node.second, tabId, concerns);
  if (!first || !second) return first ?? second;
  return first === node.first && second === node.second ? node : { ...node, first, second };
}

function withoutTab(pane: WorkbenchPane, tabId: string): WorkbenchPane | undefined {
  const index = pane.tabs.findIndex((tab) => tab.id === tabId);
  if (index < 0) return pane;
  const tabs = pane.tabs.toSpliced(index, 1);
  const neighbour = tabs[index] ?? tabs.at(-1);
  if (!neighbour) return undefined;
  return {
    ...pane,
    tabs,
    activeTabId: pane.activeTabId === tabId ? neighbour.id : pane.activeTabId,
  };
}

export const embedsChat = (tab: WorkbenchTab, chatId: string) =>
  tab.kind === 'chat' && Boolean(tab.chatId) && tab.chatId === chatId;

export const programOf = (tab: WorkbenchTab): TerminalProgram => tab.terminalProgram ?? 'shell';

export function findTerminalTab(view: WorkbenchView, program: TerminalProgram) {
  for (const pane of panes(view.root)) {
    const tab = pane.tabs.find((item) => item.kind === 'terminal' && programOf(item) === program);
    if (tab) return { pane, tab };
  }
}
