// @vitest-environment jsdom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { TrellaneBridge } from '../../shared/bridge/index.ts';
import type { WorkspaceSnapshot } from '../../shared/cloud/index.ts';
import {
  changeView,
  closeTab,
  initialLayout,
  newTab,
  newTerminalTab,
  openTab,
  panes,
  selectSite,
  tabsOf,
  viewOf,
  type WorkbenchLayout,
  type WorkbenchTab,
} from './layout/index.ts';
import { type TabCommands, tabCommands } from './tab-commands.ts';

const site = 'w1';
/**
 * Each layout built by workbench() holds a tab with this chat's id, so choosing this chat means
 * choosing one that is open already.
 */
const chat = { id: 'c1', site_id: site, title: 'Open already' };
/**
 * Holds just the two lists that the tab commands read, hence the cast.
 */
const data = {
  sites: [{ id: site }],
  skills: [{ id: 's1', name: 'Check links' }],
} as unknown as WorkspaceSnapshot;

// Without a terminal on the bridge, openWebsiteTerminal returns silently, and the terminal cases
// would see neither a tab nor a notice.
beforeEach(() => {
  window.trellane = { terminal: async () => {} } as unknown as TrellaneBridge;
});
afterEach(() => {
  delete window.trellane;
});

/** A website whose view holds that many tabs, among them the given ones. */
function workbench(count: number, ...tabs: WorkbenchTab[]) {
  // A fresh view already has one tab, which is why one more is taken off the fillers: for a count
  // of 32 without extra tabs, that one, the known chat and 30 fillers make 32.
  let layout = selectSite(initialLayout(), site);
  const known = [{ ...newTab(site), chatId: chat.id }, ...tabs];
  const fillers = Array.from({ length: count - known.length - 1 }, () => newTab(site));
  for (const tab of [...known, ...fillers])
    layout = changeView(layout, site, (view) => openTab(view, tab));
  const onNotice = vi.fn();
  const showChatPage = vi.fn();
  const commands = tabCommands({
    data,
    providers: [],
    selection: undefined,
    // Reads the variable at the time of the call, so a command sees what earlier commands have
    // changed through update.
    current: () => layout,
    update: (change) => {
      layout = change(layout);
    },
    showChatPage,
    onNotice,
  });
  return {
    commands,
    onNotice,
    showChatPage,
    layout: () => layout,
    tabs: () => tabsOf(viewOf(layout, site)),
    // Looks at the first pane alone, which is enough for layouts that have not been split.
    active: () => {
      const [pane] = panes(viewOf(layout, site).root);
      return pane?.tabs.find(({ id }) => id === pane.activeTabId);
    },
  };
}

const skill: WorkbenchTab = { ...newTab(site, 'skill'), skillId: 's1' };
const shell = newTerminalTab(site, 'shell');

// Each case gives its name, the number of tabs, the tabs that must be among them, and the action.
// The case with 31 tabs has room for one of its two terminals, but neither may open, as both would
// make 33.
test.each<[string, number, WorkbenchTab[], (commands: TabCommands) => void]>([
  ['a new conversation', 32, [], (commands) => commands.addTab()],
  ['a skill that is open already', 32, [skill], (commands) => commands.addTab('skill', 's1')],
  ['another conversation', 32, [], (commands) => commands.chooseChat({ ...chat, id: 'c2' })],
  [
    'a terminal of before',
    32,
    [],
    (commands) => commands.reopenTerminal(newTerminalTab(site, 'codex')),
  ],
  ['a split', 32, [], (commands) => commands.split('horizontal')],
  ['a shell and an AI terminal', 31, [], (commands) => commands.addTab('terminal')],
  ['a further AI terminal', 32, [], (commands) => commands.openWebsiteTerminal('codex', true)],
])('a full website refuses %s', (_, count, tabs, act) => {
  const full = workbench(count, ...tabs);
  const before = full.tabs();
  act(full.commands);
  expect(full.onNotice.mock.calls).toEqual([
    ['Close a tab before opening more in this website.', expect.any(Function)],
  ]);
  // The notice must last while the view still has 32 tabs and end once one is closed, since 31 is
  // less than the number at the refusal.
  const [[, isOver]] = full.onNotice.mock.calls as [[string, (layout: WorkbenchLayout) => boolean]];
  expect(isOver(full.layout())).toBe(false);
  const [tab] = before;
  expect(
    isOver(changeView(full.layout(), site, (view) => closeTab(view, tab?.id ?? '', site))),
  ).toBe(true);
  // A refusal leaves the page as it was, and the tabs with it.
  expect(full.showChatPage).not.toHaveBeenCalled();
  expect(full.tabs()).toEqual(before);
});

test('what is open already is shown, however full the website is', () => {
  const full = workbench(32);
  full.commands.chooseChat(chat);
  expect(full.active()?.chatId).toBe(chat.id);
  expect(full.showChatPage).toHaveBeenCalled();

  // The shell is open already, so asking for both terminals adds one tab and 31 becomes 32, which
  // still fits. The added one is codex because this workbench has neither a selection nor
  // providers.
  const almostFull = workbench(31, shell);
  almostFull.commands.addTab('terminal');
  expect(almostFull.active()).toMatchObject({ terminalProgram: 'codex', title: 'Codex' });
  expect(almostFull.tabs()).toHaveLength(32);
});

// The last call opens README.md again without a title; the list shows that no second tab appears
// and that the first keeps its name.
test('a skill and a document are named after what they show', () => {
  const { commands, tabs } = workbench(2);
  commands.addTab('skill', 's1');
  commands.addTab('context', undefined, 'README.md', 'Read me');
  commands.addTab('context', undefined, 'README.md');
  expect(tabs().map(({ title }) => title)).toEqual([
    'New conversation',
    'New conversation',
    'Check links',
    'Read me',
  ]);
});
