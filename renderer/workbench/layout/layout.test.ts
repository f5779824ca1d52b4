import { describe, expect, test } from 'vitest';
import {
  changeView,
  closeTab,
  findTerminalTab,
  GENERAL,
  geometry,
  initialLayout,
  moveTab,
  newTab,
  newTerminalTab,
  openTab,
  openTerminalTabs,
  panes,
  splitPane,
  syncChatTitles,
  type WorkbenchPane,
  type WorkbenchTab,
  type WorkbenchView,
} from './index.ts';

const site = 'w1';
const tab = (id: string, fields: Partial<WorkbenchTab> = {}): WorkbenchTab => ({
  id,
  siteId: site,
  kind: 'chat',
  title: id,
  ...fields,
});
const pane = (id: string, tabs: string, active = tabs[0]): WorkbenchPane => ({
  kind: 'pane',
  id,
  tabs: [...tabs].map((name) => tab(name)),
  activeTabId: active ?? '',
});
/** Two panes side by side. */
const pair = (first: WorkbenchPane, second: WorkbenchPane): WorkbenchView => ({
  activePaneId: first.id,
  root: { kind: 'split', id: 's', axis: 'horizontal', ratio: 0.5, first, second },
});
/** "P:ab* Q:c": panes with their tabs, a star after the active tab, the active pane in capitals. */
const show = (view: WorkbenchView) =>
  panes(view.root)
    .map(({ id, tabs, activeTabId }) => {
      const strip = tabs.map((item) => item.id + (item.id === activeTabId ? '*' : '')).join('');
      return `${id === view.activePaneId ? id.toUpperCase() : id}:${strip}`;
    })
    .join(' ');

test.each([
  ['the active one in the middle', 'abc', 'b', 'b', 'P:ac*'],
  ['the last one', 'abc', 'c', 'c', 'P:ab*'],
  ['an inactive one', 'abc', 'c', 'a', 'P:bc*'],
])('closing %s', (_, tabs, active, closed, result) => {
  const view = { root: pane('p', tabs, active), activePaneId: 'p' };
  expect(show(closeTab(view, closed, site))).toBe(result);
});

test('an emptied pane leaves its place to the other; the last one is replaced', () => {
  const one = closeTab(pair(pane('p', 'a'), pane('q', 'b')), 'a', site);
  expect(one.root).toEqual(pane('q', 'b'));
  expect(one.activePaneId).toBe('q');
  const fresh = closeTab(one, 'b', site);
  expect(panes(fresh.root)).toMatchObject([
    { tabs: [{ title: 'New conversation', siteId: site }] },
  ]);
  expect(fresh.activePaneId).not.toBe('q');
});

test.each([
  ['before itself', 'b', 'p', 'b', 'P:a*bc q:d*'],
  ['to the left', 'b', 'p', 'a', 'P:b*ac q:d*'],
  ['to the end', 'a', 'p', undefined, 'P:bca* q:d*'],
  ['into another pane', 'a', 'q', 'd', 'p:b*c Q:a*d'],
  ['out of a pane that it leaves empty', 'd', 'p', undefined, 'P:abcd*'],
  ['into a missing pane', 'a', 'x', undefined, 'P:a*bc q:d*'],
])('moving a tab %s', (_, id, target, before, result) => {
  expect(show(moveTab(pair(pane('p', 'abc'), pane('q', 'd')), id, target, before))).toBe(result);
});

describe('opening a tab', () => {
  const view = pair(pane('p', 'a'), {
    ...pane('q', ''),
    tabs: [
      tab('b', { chatId: 'c1' }),
      tab('c', { kind: 'context', documentPath: 'README.md' }),
      tab('d', { kind: 'context' }),
      tab('e', { kind: 'skill', skillId: 's1' }),
    ],
    activeTabId: 'b',
  });

  test.each([
    ['an open conversation', { chatId: 'c1' }, 'p:a* Q:b*cde'],
    ['an open document', { kind: 'context', documentPath: 'README.md' }, 'p:a* Q:bc*de'],
    ['an open skill', { kind: 'skill', skillId: 's1' }, 'p:a* Q:bcde*'],
    ['the plain website context once more', { kind: 'context' }, 'P:an* q:b*cde'],
    ['a new conversation', {}, 'P:an* q:b*cde'],
  ] as const)('%s', (_, fields, result) => {
    expect(show(openTab(view, tab('n', fields)))).toBe(result);
  });
});

test('a split halves the active pane, up to four panes and 32 tabs', () => {
  let view: WorkbenchView = { root: pane('p', 'a'), activePaneId: 'p' };
  for (const count of [2, 3, 4]) {
    view = splitPane(view, 'vertical', site);
    expect(panes(view.root)).toHaveLength(count);
    expect(panes(view.root).at(-1)?.id).toBe(view.activePaneId);
  }
  expect(splitPane(view, 'vertical', site)).toBe(view);
  const full = { root: pane('p', 'abcdefghijklmnopqrstuvwxyz012345'), activePaneId: 'p' };
  expect(splitPane(full, 'vertical', site)).toBe(full);
});

test('terminals are selected again by their program', () => {
  const plain = tab('t', { kind: 'terminal', title: 'Terminal' });
  const view = pair(pane('p', 'a'), { ...pane('q', ''), tabs: [plain], activeTabId: 't' });
  const opened = openTerminalTabs(view, [
    newTerminalTab(site, 'codex'),
    newTerminalTab(site, 'shell'),
    newTerminalTab(site, 'codex'),
  ]);
  expect(findTerminalTab(opened, 'shell')?.tab).toMatchObject({ id: 't', title: 'Shell' });
  expect(panes(opened.root).map(({ tabs }) => tabs.length)).toEqual([2, 1]);
  expect(opened.activePaneId).toBe('p');
});

test('a closed AI terminal stays known, in its place and with its newest title', () => {
  const [first, second] = [newTerminalTab(site, 'codex'), newTerminalTab(site, 'claude-code')];
  let layout = initialLayout();
  const change = (update: (view: WorkbenchView) => WorkbenchView) => {
    layout = changeView(layout, site, update);
  };
  change((view) => openTab(openTab(view, first), second));
  change((view) => closeTab(view, first.id, site));
  change((view) => openTab(view, { ...first, title: 'Renamed' }));
  expect(layout.views[site]?.terminalConversations?.map(({ title }) => title)).toEqual([
    'Renamed',
    'Claude Code',
  ]);
  expect(layout.selectedSite).toBe(GENERAL);
});

test('titles reach their tabs, and nothing changes without a new title', () => {
  const layout = changeView(initialLayout(), site, (view) =>
    openTab(view, { ...newTab(site), chatId: 'c1', title: 'Old' }),
  );
  expect(syncChatTitles(layout, new Map([['c1', 'Old']]))).toBe(layout);
  const renamed = syncChatTitles(layout, new Map([['c1', 'New']]));
  expect(renamed.views[site]?.root).toMatchObject({ tabs: [{}, { title: 'New' }] });
  expect(renamed.views[GENERAL]).toBe(layout.views[GENERAL]);
});

test('panes and splits lie in their order', () => {
  const { panes: found, splits } = geometry({
    kind: 'split',
    id: 'outer',
    axis: 'horizontal',
    ratio: 0.5,
    first: pane('a', '1'),
    second: {
      kind: 'split',
      id: 'inner',
      axis: 'vertical',
      ratio: 0.25,
      first: pane('b', '2'),
      second: pane('c', '3'),
    },
  });
  const values = ({ x, y, width, height }: (typeof found)[0]['rect']) => [x, y, width, height];
  expect(found.map((item) => [item.pane.id, ...values(item.rect)])).toEqual([
    ['a', 0, 0, 50, 100],
    ['b', 50, 0, 50, 25],
    ['c', 50, 25, 50, 75],
  ]);
  expect(splits.map((item) => [item.split.id, ...values(item.rect)])).toEqual([
    ['outer', 0, 0, 100, 100],
    ['inner', 50, 0, 50, 100],
  ]);
});
