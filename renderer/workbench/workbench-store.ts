import type { AiSelection, ProviderStatus } from '../../shared/bridge/index.ts';
import type { Chat, SearchMatch, WorkspaceSnapshot } from '../../shared/cloud/index.ts';
import type { MessageTarget } from '../chat/index.tsx';
import type { Navigate } from '../window/index.ts';
import { forgetDestination } from './agent/index.tsx';
import { Closing, type Question } from './closing.ts';
import {
  type Axis,
  activeIn,
  changeView,
  GENERAL,
  initialLayout,
  moveTab,
  patchTab,
  resizeSplit,
  selectSite,
  selectTab,
  type TabKind,
  tabsOf,
  viewOf,
  type WorkbenchLayout,
  type WorkbenchTab,
  type WorkbenchView,
} from './layout/index.ts';
import type { PaneCommands } from './panes/index.ts';
import { RunningTabs } from './running-tabs.ts';
import { SidePanels, shownSides } from './side-panels.ts';
import { matchChat, type TabCommands, tabCommands } from './tab-commands.ts';
import {
  type Focus,
  focusActiveSurface,
  focusActiveTab,
  keepFocus,
  restoreFocus,
} from './tab-focus.ts';
import type { WindowSize } from './use-window-size.ts';

/** What it has to say. That stays until it is dismissed, replaced or no longer so. */
type Notice = { text: string; isOver?: ((layout: WorkbenchLayout) => boolean) | undefined };

export type WorkbenchState = {
  layout: WorkbenchLayout;
  /** The person's own layout has been read. */
  hydrated: boolean;
  notice: Notice | undefined;
  /** The drawers that stand in for the side panels where the window has no room. */
  leftDrawer: boolean;
  /** One that has come by itself only names the setup chats, and leaves the page its room and the cursor. */
  rightDrawer: false | 'brief' | 'whole';
  /** Those with a response under way. */
  runningTabs: ReadonlySet<string>;
  /** Asked before a tab is closed. */
  question: Question | undefined;
  menuOpen: boolean;
  /** The conversation that gets another title. */
  renamed: Chat | undefined;
  /** The saved message that a conversation is opened at. */
  messageTarget: MessageTarget | undefined;
};

/** The window around the workbench, as it was drawn last. */
export type Surroundings = {
  userId: string;
  orgId: string;
  data: WorkspaceSnapshot;
  providers: readonly ProviderStatus[];
  selection: AiSelection | undefined;
  size: WindowSize;
  /** Leads to another page, and does nothing else. */
  goTo: Navigate;
  /** Whether a response is under way in any tab. */
  setBusy: (isBusy: boolean) => void;
};

/** What is open in the workbench, and all that a person can do with it. Its parts read it and act on it themselves. */
export class WorkbenchStore {
  around: Surroundings;
  private state: WorkbenchState = {
    layout: initialLayout(),
    hydrated: false,
    notice: undefined,
    leftDrawer: false,
    rightDrawer: false,
    runningTabs: new Set(),
    question: undefined,
    menuOpen: false,
    renamed: undefined,
    messageTarget: undefined,
  };
  private listeners = new Set<() => void>();
  private wantedFocus: Focus | undefined;
  private focusBeforeMenu: Element | null = null;
  /** Where it goes when that element is out of sight afterwards. */
  private focusAfterMenu = focusActiveTab;
  readonly side = new SidePanels(this);
  readonly running = new RunningTabs(this);
  readonly closing = new Closing(this);

  constructor(around: Surroundings) {
    this.around = around;
  }

  getState = () => this.state;

  subscribe = (listener: () => void) => {
    this.listeners.add(listener);
    return () => {
      this.listeners.delete(listener);
    };
  };

  change(fields: Partial<WorkbenchState>) {
    const names = Object.keys(fields) as (keyof WorkbenchState)[];
    if (names.every((name) => Object.is(this.state[name], fields[name]))) return;
    const next = { ...this.state, ...fields };
    const isOver = next.notice?.isOver?.(next.layout);
    this.state = isOver ? { ...next, notice: undefined } : next;
    for (const listener of this.listeners) listener();
  }

  say = (text: string, isOver?: Notice['isOver']) => this.change({ notice: { text, isOver } });

  /** Two changes in one event both count. */
  update = (next: (layout: WorkbenchLayout) => WorkbenchLayout) => {
    const { layout } = this.state;
    const changed = next(layout);
    // There is room for so many views: the one that was chosen longest ago may have made place.
    const gone = Object.keys(layout.views).filter((siteId) => !changed.views[siteId]);
    for (const tab of gone.flatMap((siteId) => tabsOf(viewOf(layout, siteId))))
      this.closing.leaveWords(tab);
    this.change({ layout: changed });
  };

  changeSite(siteId: string, next: (view: WorkbenchView) => WorkbenchView) {
    this.update((layout) => changeView(layout, siteId, next));
  }

  /** What the person does in the view on screen; the layout also changes by itself when a reply ends. */
  private changeShown(next: (view: WorkbenchView) => WorkbenchView) {
    forgetDestination(this.around.userId);
    this.changeSite(this.state.layout.selectedSite, next);
  }

  /** Moves the focus as soon as the change under way is drawn. */
  focusAfterChange(focus: Focus) {
    this.wantedFocus = focus;
  }

  drawn() {
    const { wantedFocus: focus } = this;
    this.wantedFocus = undefined;
    // A conversation finds its place a step later, in the same moment.
    if (focus) queueMicrotask(() => focus(this.state.layout));
  }

  navigate: Navigate = (...target) => {
    forgetDestination(this.around.userId);
    this.side.closeDrawers();
    this.around.goTo(...target);
    this.focusAfterChange(keepFocus);
  };

  backToTabs = () => {
    this.navigate('chat');
    this.focusAfterChange(focusActiveSurface);
  };

  selectWebsite = (siteId: string) => this.update((layout) => selectSite(layout, siteId));

  /** Every way to open a tab. */
  get tabs(): TabCommands {
    return tabCommands({
      ...this.around,
      current: () => this.state.layout,
      update: this.update,
      showChatPage: () => this.navigate('chat'),
      onNotice: this.say,
    });
  }

  /** Whoever opens something wants to write there. */
  choose(open: (tabs: TabCommands) => void) {
    open(this.tabs);
    this.focusAfterChange(focusActiveSurface);
  }

  openDocument = ({ path, title }: { path: string; title: string }) =>
    this.openBeside(() => this.tabs.addTab('context', undefined, path, title));

  /** The same in whichever website it belongs to, or in General. */
  readonly openWrittenDocument = (siteId: string | null, path: string) => {
    this.selectWebsite(siteId ?? GENERAL);
    this.openDocument({ path, title: path.split('/').at(-1) ?? '' });
  };

  openSkill = (skillId: string) => this.openBeside(() => this.tabs.addTab('skill', skillId));

  private openBeside(open: () => void) {
    // The drawer, which goes now, may have the focus.
    const hasDrawer = shownSides(this.state, this.around.size).rightDrawer;
    open();
    if (hasDrawer) this.focusAfterChange(focusActiveSurface);
  }

  /** What a person does at the panes. */
  readonly panes: PaneCommands = {
    onSelect: (paneId, tabId) => {
      this.changeShown((view) => selectTab(view, paneId, tabId));
      this.focusAfterChange(keepFocus);
    },
    onClose: (tab) => this.closing.request(tab),
    onOpen: (kind: TabKind) => this.choose((tabs) => tabs.addTab(kind)),
    onSplit: (axis: Axis) => this.choose((tabs) => tabs.split(axis)),
    onMove: (...move) => {
      this.changeShown((view) => moveTab(view, ...move));
      this.focusAfterChange(keepFocus);
    },
    onResize: (splitId, ratio) => this.changeShown((view) => resizeSplit(view, splitId, ratio)),
    onToggleNavigation: () => this.side.toggleLeft(),
    onToggleContext: () => this.side.toggleRight(),
    onCommand: () => this.openMenu(),
  };

  /** By 1 or -1, around the ends. */
  selectNextTab(step: number) {
    const { pane, tab } = activeIn(this.state.layout);
    if (!pane || !tab) return;
    const next = pane.tabs.at((pane.tabs.indexOf(tab) + step) % pane.tabs.length);
    if (next) this.changeShown((view) => selectTab(view, pane.id, next.id));
    this.focusAfterChange(focusActiveSurface);
  }

  patchTab({ id, siteId }: WorkbenchTab, fields: Partial<WorkbenchTab>) {
    this.changeSite(siteId, (view) => patchTab(view, id, fields));
  }

  openMenu = () => {
    this.focusAfterMenu = focusActiveTab;
    this.focusBeforeMenu = document.activeElement;
    this.change({ menuOpen: true, leftDrawer: false });
  };

  /** For what is chosen in the menu. */
  chooseInMenu(open: (tabs: TabCommands) => void) {
    this.focusAfterMenu = focusActiveSurface;
    open(this.tabs);
  }

  menuClosed() {
    restoreFocus(this.focusBeforeMenu, this.state.layout, this.focusAfterMenu);
  }

  openMessage(match: SearchMatch) {
    if (!this.tabs.chooseChat(matchChat(match))) return;
    const messageTarget: MessageTarget = {
      chatId: match.chat_id,
      messageId: match.message_id,
      onLeft: () => {
        if (this.state.messageTarget === messageTarget) this.change({ messageTarget: undefined });
      },
    };
    this.change({ messageTarget });
  }
}
