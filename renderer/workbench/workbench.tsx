import { type ReactNode, useMemo, useRef, useState } from 'react';
import { type Chat, chatRequests } from '../../shared/cloud/index.ts';
import { leaveNewConversation, type MessageTarget } from '../chat/index.tsx';
import { ask } from '../cloud/index.ts';
import { Contained } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { pageEntry } from '../pages/index.ts';
import { tellDocumentsChanged, WorkbenchInspector } from '../repositories/index.ts';
import {
  type Navigate,
  NavigationContext,
  SelectedWebsiteContext,
  skillsChangedEvent,
  useAi,
  useChatList,
  useNavigation,
  usePerson,
  useWindowEvent,
  useWindowState,
  useWindowStore,
  useWorkspace,
} from '../window/index.ts';
import { AgentActions, forgetDestination } from './agent/index.tsx';
import { CloseTabDialog } from './close-tab-dialog.tsx';
import { CommandMenu } from './command-menu/index.tsx';
import { ContextDrawer, ContextPanel } from './context-side.tsx';
import { RenameConversation } from './conversation/rename-conversation.tsx';
import {
  type Axis,
  changeView,
  closeTab,
  moveTab,
  panes,
  patchTab,
  resizeSplit,
  selectSite,
  selectTab,
  type TabKind,
  viewOf,
  type WorkbenchTab,
  type WorkbenchView,
} from './layout/index.ts';
import { LoadingBlock } from './loading-block.tsx';
import { ManagementPage } from './management-page.tsx';
import { NavigationDrawer, NavigationPanel } from './navigation-side.tsx';
import { NoticeBar } from './notice-bar.tsx';
import { WorkbenchPanes } from './panes/index.ts';
import { WorkbenchSidebar } from './sidebar/index.tsx';
import { StatusBar } from './status-bar.tsx';
import { matchChat, tabCommands } from './tab-commands.ts';
import { TabSurface } from './tab-surface.tsx';
import { useClosing } from './use-closing.ts';
import { useEmbeddedChat } from './use-embedded-chat.ts';
import { useLatest } from './use-latest.ts';
import { useNotice } from './use-notice.ts';
import { useRunningTabs } from './use-running-tabs.ts';
import { useShortcuts } from './use-shortcuts.ts';
import { useSidePanels } from './use-side-panels.ts';
import { useStoredLayout } from './use-stored-layout.ts';
import {
  focusActiveSurface,
  focusActiveTab,
  keepFocus,
  restoreFocus,
  useFocusAfterChange,
} from './use-tab-focus.ts';
import { useWebsiteRequest, type WebsiteRequest } from './use-website-request.ts';

type WorkbenchProps = {
  /** A website that the window wants selected. */
  websiteRequest: WebsiteRequest | undefined;
  onNewWorkspace: () => void;
  onSignOut: () => void;
  /** The page beside the conversations. */
  children: ReactNode;
};

/** The main screen: websites on the left, their tabs in the middle, the website's context on the right. */
export function Workbench(props: WorkbenchProps) {
  const t = useT();
  const user = usePerson();
  const { orgId, data, ready } = useWorkspace();
  const { route, navigate: goTo } = useNavigation();
  const { providers, selection } = useAi();
  const store = useWindowStore();
  const error = useWindowState((state) => state.error);
  const refusal = useWindowState((state) => state.refusal);
  const workspacesLoaded = useWindowState((state) => state.workspacesLoaded);
  const chats = useChatList();
  const { page } = route;
  const { notice, showNotice, dismissNotice, endNoticeWhenOver } = useNotice();
  const { layout, hydrated, update, current } = useStoredLayout({
    userId: user.id,
    orgId,
    data,
    ready,
    onNotice: showNotice,
  });
  endNoticeWhenOver(layout);
  const focusAfterChange = useFocusAfterChange(layout);
  const side = useSidePanels(layout, update, focusAfterChange);
  const navigate = useLatest<Navigate>((...target) => {
    forgetDestination(user.id);
    side.closeDrawers();
    goTo(...target);
    focusAfterChange(keepFocus);
  });
  const navigation = useMemo(() => ({ route, navigate }), [route, navigate]);
  const selectWebsite = (siteId: string) => update((latest) => selectSite(latest, siteId));
  const changeSite = (siteId: string, next: (view: WorkbenchView) => WorkbenchView) =>
    update((latest) => changeView(latest, siteId, next));
  /** What the person does; the layout also changes by itself when a reply ends. */
  const change = (next: (view: WorkbenchView) => WorkbenchView) => {
    forgetDestination(user.id);
    changeSite(current().selectedSite, next);
  };

  const website = data.sites.find(({ id }) => id === layout.selectedSite);
  const view = viewOf(layout, layout.selectedSite);
  const activePane = panes(view.root).find(({ id }) => id === view.activePaneId);
  const activeTab = activePane?.tabs.find(({ id }) => id === activePane.activeTabId);
  const isChatPage = page === 'chat';
  /** Before, nothing is said of the workspace: it could be wrong. */
  const isKnown = ready && hydrated;
  const { isSetup = false, showsChat } = pageEntry(page);

  const tabs = tabCommands({
    data,
    providers,
    selection,
    current,
    update,
    showChatPage: () => navigate('chat'),
    onNotice: showNotice,
  });
  function openNewTab(kind: TabKind) {
    tabs.addTab(kind);
    focusAfterChange(focusActiveSurface);
  }
  function split(axis: Axis) {
    tabs.split(axis);
    focusAfterChange(focusActiveSurface);
  }
  /** Whoever chooses a website or a conversation wants to write there. */
  function choose(open: () => void) {
    open();
    focusAfterChange(focusActiveSurface);
  }
  const running = useRunningTabs(
    layout,
    (isBusy) => store.setBusy(isBusy),
    (tabId) => closing.ended(tabId),
  );
  const closing = useClosing({
    orgId,
    isRunning: running.isRunning,
    cancel: running.cancel,
    onNotice: showNotice,
    remove(tab) {
      forgetDestination(user.id);
      if (tab.kind === 'chat' && !tab.chatId)
        leaveNewConversation({
          personId: user.id,
          orgId,
          siteId: data.sites.find(({ id }) => id === tab.siteId)?.id,
          tabId: tab.id,
        });
      changeSite(tab.siteId, (latest) => closeTab(latest, tab.id, tab.siteId));
      focusAfterChange(focusActiveTab);
    },
  });
  const setup = useEmbeddedChat(data, hydrated, current, tabs.openChat);
  const embeddedChat = showsChat ? setup.embeddedChat : undefined;
  const [messageTarget, setMessageTarget] = useState<MessageTarget>();
  const [renamed, setRenamed] = useState<Chat>();
  const [menuOpen, setMenuOpen] = useState(false);
  const focusBeforeMenu = useRef<Element>(null);
  /** Where it goes when that element is out of sight afterwards. */
  const focusAfterMenu = useRef(focusActiveTab);
  function openCommandMenu() {
    focusAfterMenu.current = focusActiveTab;
    focusBeforeMenu.current = document.activeElement;
    side.setLeftDrawer(false);
    setMenuOpen(true);
  }

  useWebsiteRequest(props.websiteRequest, orgId, data, selectWebsite);
  useWindowEvent('trellane:open-task-chat', (asked: { orgId: string; chat: Chat }) => {
    const { chat } = asked;
    if (asked.orgId !== orgId || !chat?.id) return;
    if (chat.site_id && !data.sites.some(({ id }) => id === chat.site_id)) return;
    chats.include(orgId, chat);
    tabs.chooseChat(chat);
  });
  // A tab is named after its skill, which may have been made just now.
  useWindowEvent(skillsChangedEvent, (changed: { orgId: string }) => {
    if (changed.orgId === orgId) store.refresh({ silent: true });
  });
  useShortcuts({
    isChatPage,
    openCommandMenu,
    split,
    closeActiveTab: () => activeTab && closing.request(activeTab),
    selectNextTab(step) {
      if (!activePane || !activeTab) return;
      const { id, tabs: strip } = activePane;
      const next = strip.at((strip.indexOf(activeTab) + step) % strip.length);
      if (next) change((latest) => selectTab(latest, id, next.id));
      focusAfterChange(focusActiveSurface);
    },
  });

  async function openWebsiteChat(siteId: string) {
    const chat = await ask(chatRequests.getStarted, { org: orgId, site: siteId });
    chats.include(orgId, chat);
    tabs.chooseChat(chat);
  }

  const [panelHost, setPanelHost] = useState<HTMLElement | null>(null);
  const [drawerHost, setDrawerHost] = useState<HTMLElement | null>(null);

  const sidebar = (
    <WorkbenchSidebar
      isKnown={isKnown}
      selectedSite={layout.selectedSite}
      activeChatId={activeTab?.chatId}
      activeTerminalId={activeTab?.kind === 'terminal' ? activeTab.id : undefined}
      terminalConversations={view.terminalConversations ?? []}
      onSearch={openCommandMenu}
      onNavigate={navigate}
      onNewChat={() => openNewTab('chat')}
      onSite={(siteId) => choose(() => tabs.chooseSite(siteId))}
      onSitePage={(siteId, target) => {
        selectWebsite(siteId);
        navigate(target);
      }}
      onTerminal={(tab) => choose(() => tabs.reopenTerminal(tab))}
      onChat={(chat) => choose(() => tabs.chooseChat(chat))}
      onRename={setRenamed}
      onWorkspace={(id) => {
        side.setLeftDrawer(false);
        store.selectWorkspace(id);
      }}
      onNewWorkspace={props.onNewWorkspace}
      onSignOut={props.onSignOut}
    />
  );
  function openDocument({ path, title }: { path: string; title: string }) {
    tabs.addTab('context', undefined, path, title);
    // The drawer, which goes now, may have the focus.
    if (side.rightDrawer) focusAfterChange(focusActiveSurface);
  }
  function openSkill(skillId: string) {
    tabs.addTab('skill', skillId);
    if (side.rightDrawer) focusAfterChange(focusActiveSurface);
  }
  const documents = isKnown && (
    <WorkbenchInspector
      key={`${orgId} ${website?.id}`}
      site={website}
      onOpenDocument={openDocument}
      onOpenSkill={openSkill}
    />
  );

  const renderTab = (tab: WorkbenchTab, shown: boolean) => (
    <Contained>
      <TabSurface
        tab={tab}
        messageTarget={messageTarget?.chatId === tab.chatId ? messageTarget : undefined}
        isShown={shown}
        isOnScreen={shown || tab.siteId === layout.selectedSite}
        isChatPage={isChatPage}
        openTerminal={tabs.openWebsiteTerminal}
        showsTerminal={
          shown ||
          (isChatPage &&
            activeTab?.kind === 'terminal' &&
            tab.siteId === layout.selectedSite &&
            (tab.terminalProgram ?? 'shell') === 'shell')
        }
        onConnections={() => navigate('settings', 'connections')}
        onOpenDocument={openDocument}
        onTitle={(changed, title) =>
          changeSite(changed.siteId, (latest) => patchTab(latest, changed.id, { title }))
        }
        onCreated={(created, chat) => {
          chats.include(orgId, chat);
          changeSite(created.siteId, (latest) =>
            patchTab(latest, created.id, { chatId: chat.id, title: chat.title }),
          );
        }}
        onBusy={(tabId, isRunning) => {
          running.report(tabId, isRunning);
          if (isRunning) return;
          // The agent may have worked on them; its edits can reach the cloud a moment after its reply.
          for (const later of [0, 5000])
            setTimeout(tellDocumentsChanged, later, { orgId, siteId: tab.siteId });
        }}
        onController={running.register}
      />
    </Contained>
  );

  return (
    <NavigationContext value={navigation}>
      <div
        className="workbench"
        data-navigation={layout.leftOpen ? 'open' : 'closed'}
        data-desktop={window.trellane ? true : undefined}
      >
        <div className="workbench-body">
          {side.leftPanel && (
            <NavigationPanel
              width={layout.leftWidth}
              onResize={(leftWidth) => update((latest) => ({ ...latest, leftWidth }))}
              onToggle={side.toggleLeft}
            >
              {sidebar}
            </NavigationPanel>
          )}
          <main className="workbench-centre">
            {side.rightDrawer && (
              <ContextDrawer
                isOnboarding={isSetup}
                onHide={side.closeRightDrawer}
                setupChats={setDrawerHost}
              >
                {documents}
              </ContextDrawer>
            )}
            <NoticeBar
              error={error}
              notice={refusal || notice}
              onDismiss={refusal ? () => store.refuse('') : dismissNotice}
              onRetry={isChatPage && !isKnown ? undefined : () => store.retry()}
            />
            <div className="workbench-stage">
              {isChatPage && (
                <h1 className="sr-only">
                  {isKnown
                    ? (website?.name ?? t('common.InspectorGeneralWorkspace'))
                    : t('common.navigationWorkspace')}
                </h1>
              )}
              {hydrated && (
                <WorkbenchPanes
                  layout={layout}
                  visible={isChatPage && ready}
                  embeddedChat={embeddedChat}
                  runningTabs={running.runningTabs}
                  renderTab={renderTab}
                  onSelect={(paneId, tabId) => {
                    change((latest) => selectTab(latest, paneId, tabId));
                    focusAfterChange(keepFocus);
                  }}
                  onClose={closing.request}
                  onOpen={openNewTab}
                  onSplit={split}
                  onMove={(...move) => {
                    change((latest) => moveTab(latest, ...move));
                    focusAfterChange(keepFocus);
                  }}
                  onResize={(splitId, ratio) =>
                    change((latest) => resizeSplit(latest, splitId, ratio))
                  }
                  onToggleNavigation={side.toggleLeft}
                  onToggleContext={side.toggleRight}
                  onCommand={openCommandMenu}
                />
              )}
              {isChatPage && !isKnown && (
                <LoadingBlock
                  failed={error !== ''}
                  hasWorkspace={orgId !== '' || !workspacesLoaded}
                  onRetry={() => store.retry()}
                  onNewWorkspace={props.onNewWorkspace}
                />
              )}
              {!isChatPage && (
                <ManagementPage
                  website={website}
                  onBack={() => {
                    navigate('chat');
                    focusAfterChange(focusActiveSurface);
                  }}
                  onToggleNavigation={side.toggleLeft}
                  onToggleContext={side.toggleRight}
                  attachChat={setup.attach}
                  setupPanel={{
                    target: side.rightDrawer ? drawerHost : panelHost,
                    reveal: side.revealRight,
                  }}
                >
                  <SelectedWebsiteContext
                    value={{ selectedSiteId: website?.id, selectWebsite, openWebsiteChat }}
                  >
                    {props.children}
                  </SelectedWebsiteContext>
                </ManagementPage>
              )}
            </div>
          </main>
          {side.rightPanel && (
            <ContextPanel
              isOnboarding={isSetup}
              onHide={side.toggleRight}
              setupChats={setPanelHost}
              width={layout.rightWidth}
              onResize={(rightWidth) => update((latest) => ({ ...latest, rightWidth }))}
            >
              {documents}
            </ContextPanel>
          )}
        </div>
        <AgentActions
          shownChatId={isChatPage ? activeTab?.chatId : undefined}
          openChat={tabs.chooseChat}
          selectWebsite={selectWebsite}
          goTo={goTo}
          onNotice={showNotice}
        />
        <StatusBar onSettings={() => navigate('settings')} />
        <NavigationDrawer open={side.leftDrawer} onOpenChange={side.setLeftDrawer}>
          {sidebar}
        </NavigationDrawer>
        <CommandMenu
          key={`${orgId} ${layout.selectedSite}`}
          open={menuOpen}
          onOpenChange={setMenuOpen}
          selectedSite={layout.selectedSite}
          onNewChat={() => tabs.addTab()}
          onNavigate={navigate}
          onSite={(siteId) => {
            focusAfterMenu.current = focusActiveSurface;
            tabs.chooseSite(siteId);
          }}
          onChat={(chat) => {
            focusAfterMenu.current = focusActiveSurface;
            tabs.chooseChat(chat);
          }}
          onMessage={(match) => {
            if (!tabs.chooseChat(matchChat(match))) return;
            const target = {
              chatId: match.chat_id,
              messageId: match.message_id,
              onLeft: () => setMessageTarget((latest) => (latest === target ? undefined : latest)),
            };
            setMessageTarget(target);
          }}
          onRestoreFocus={() =>
            restoreFocus(focusBeforeMenu.current, current(), focusAfterMenu.current)
          }
        />
        {renamed && (
          <RenameConversation
            key={renamed.id}
            orgId={orgId}
            chat={renamed}
            onSaved={(title) => chats.rename(orgId, renamed.id, title)}
            onClose={() => setRenamed(undefined)}
          />
        )}
        <CloseTabDialog
          question={closing.question}
          onKeep={closing.keep}
          onStop={closing.stop}
          onClosed={(event) => {
            // After a tab has gone, whatever had the focus may have gone with it.
            event.preventDefault();
            focusActiveTab(current());
          }}
        />
      </div>
    </NavigationContext>
  );
}
