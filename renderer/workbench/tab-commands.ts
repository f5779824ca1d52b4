/*
 * Builds the commands that open tabs, choose a website or split a pane. They work out a change
 * from the latest layout, check the number of tabs, and then either pass the change to update and
 * show the chat page, or raise a notice and leave the layout alone. openChat is the exception that
 * leaves the page as it is. Chats and terminals share changeWithin, whereas addTab and split do
 * their own check.
 */
import type { AiSelection, ProviderStatus } from '../../shared/bridge/index.ts';
import type { Chat, SearchMatch, WorkspaceSnapshot } from '../../shared/cloud/index.ts';
import { t } from '../language/index.ts';
import {
  type Axis,
  changeView,
  GENERAL,
  MAX_PANES,
  MAX_TABS,
  newTab,
  newTerminalTab,
  openTab,
  openTerminalTabs,
  panes,
  selectSite,
  splitPane,
  type TabKind,
  type TerminalProgram,
  tabsOf,
  viewOf,
  type WorkbenchLayout,
  type WorkbenchTab,
  type WorkbenchView,
} from './layout/index.ts';

type TabCommandOptions = {
  data: WorkspaceSnapshot;
  providers: readonly ProviderStatus[];
  selection: AiSelection | undefined;
  /** The latest layout, not that of the last rendering. */
  current: () => WorkbenchLayout;
  /**
   * Takes a function and not a finished layout, so that a change is applied to whatever the layout
   * is by then.
   */
  update: (change: (layout: WorkbenchLayout) => WorkbenchLayout) => void;
  showChatPage: () => void;
  /**
   * isOver is given a later layout and tells whether the notice has served its purpose.
   */
  onNotice: (notice: string, isOver: (layout: WorkbenchLayout) => boolean) => void;
};

export type TabCommands = ReturnType<typeof tabCommands>;

/** Every way to open a tab. A view holds 32 tabs; what would open a further one changes nothing. */
export function tabCommands({
  data,
  providers,
  selection,
  current,
  update,
  showChatPage,
  onNotice,
}: TabCommandOptions) {
  /** Says so until there is room, or another website is on screen. */
  function refuse(siteId: string) {
    // Both values are kept from the moment of refusal for comparison: refused at 32 tabs, the
    // notice is over at 31, or as soon as another site is selected.
    const { selectedSite } = current();
    const { length } = tabsOf(viewOf(current(), siteId));
    onNotice(
      t('common.WorkbenchCloseATabBeforeOpeningMore'),
      (layout) =>
        layout.selectedSite !== selectedSite || tabsOf(viewOf(layout, siteId)).length < length,
    );
  }

  /** Selects the website and applies the change to its view, or refuses. */
  function changeWithin(siteId: string, change: (view: WorkbenchView) => WorkbenchView): boolean {
    // Tries the change on the present view just to count its tabs. Because the change runs again
    // in the update, it must have no side effects. With 32 tabs, a chat that is open already
    // leaves 32 and passes, while a new one would make 33 and is refused.
    if (tabsOf(change(viewOf(current(), siteId))).length > MAX_TABS) {
      refuse(siteId);
      return false;
    }
    update((layout) => changeView(selectSite(layout, siteId), siteId, change));
    return true;
  }

  /** Without a change of the page. */
  function openChat(chat: Pick<Chat, 'id' | 'site_id' | 'title'>): boolean {
    const siteId = chat.site_id ?? GENERAL;
    const tab = { ...newTab(siteId), chatId: chat.id, title: chat.title };
    return changeWithin(siteId, (view) => openTab(view, tab));
  }

  // The page changes only after the tab was opened, so a refusal leaves the person where they are.
  function chooseChat(chat: Pick<Chat, 'id' | 'site_id' | 'title'>): boolean {
    const opened = openChat(chat);
    if (opened) showChatPage();
    return opened;
  }

  function openWebsiteTerminal(program?: TerminalProgram, newConversation = false) {
    const siteId = current().selectedSite;
    // Does nothing, without a notice, when the selected site is not a known website or the bridge
    // offers no terminal.
    if (!data.sites.some(({ id }) => id === siteId) || !window.trellane?.terminal) return;
    // Without a given program a shell and the preferred AI tool are opened together. They go
    // through one change, so either both fit or neither is opened.
    const programs = program ? [program] : (['shell', preferredTool()] as const);
    const tabs = programs.map((wanted) => newTerminalTab(siteId, wanted));
    const opened = changeWithin(siteId, (view) =>
      newConversation ? tabs.reduce(openTab, view) : openTerminalTabs(view, tabs),
    );
    if (opened) showChatPage();
  }

  // The selected provider wins even if it is not connected; then comes the first connected one,
  // then the first installed one, and codex when there is none.
  const preferredTool = () =>
    selection?.provider ??
    providers.find(({ connected }) => connected)?.id ??
    providers.find(({ installed }) => installed)?.id ??
    'codex';

  return {
    openChat,
    chooseChat,
    openWebsiteTerminal,

    // Opens no tab itself, so there is no limit to check.
    chooseSite(siteId: string) {
      update((layout) => selectSite(layout, siteId));
      showChatPage();
    },

    /** A terminal that this view has held before. */
    reopenTerminal(tab: WorkbenchTab) {
      if (changeWithin(current().selectedSite, (view) => openTab(view, tab))) showChatPage();
    },

    addTab(
      kind: TabKind = 'chat',
      skillId?: string,
      documentPath?: string,
      documentTitle?: string,
    ) {
      const siteId = current().selectedSite;
      // Terminals of a website have their own check, which lets open ones be shown again in a full
      // view. Where no website is selected, the code goes on and adds a plain terminal tab, for
      // which TabSurface asks to choose a website.
      if (kind === 'terminal' && data.sites.some(({ id }) => id === siteId))
        return openWebsiteTerminal();
      // Only here does a full view refuse a tab that is open already.
      if (tabsOf(viewOf(current(), siteId)).length >= MAX_TABS) return refuse(siteId);
      const tab: WorkbenchTab = { ...newTab(siteId, kind) };
      if (skillId) {
        tab.skillId = skillId;
        tab.title =
          data.skills.find(({ id }) => id === skillId)?.name ?? t('common.WorkbenchSkill');
      }
      if (documentPath) {
        tab.documentPath = documentPath;
        tab.title = documentTitle ?? t('common.WorkbenchWebsiteDocument');
      }
      update((layout) => changeView(layout, siteId, (view) => openTab(view, tab)));
      showChatPage();
    },

    split(axis: Axis) {
      const siteId = current().selectedSite;
      const view = viewOf(current(), siteId);
      // A split is refused for lack of tabs only while a further pane is allowed. With all panes
      // in use, the call goes on to splitPane even in a full view.
      if (panes(view.root).length < MAX_PANES && tabsOf(view).length >= MAX_TABS)
        return refuse(siteId);
      update((layout) => changeView(layout, siteId, (latest) => splitPane(latest, axis, siteId)));
      showChatPage();
    },
  };
}

/** The conversation that a saved message belongs to. */
export const matchChat = (match: SearchMatch) => ({
  id: match.chat_id,
  site_id: match.site_id,
  title: match.title,
  created_at: match.chat_created_at,
});
