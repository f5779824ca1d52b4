/*
 * Lays out the main screen and ties its parts to shared state. One workbench object goes down
 * through a context; the layout, the notice and the conversation being renamed are read from it,
 * while websites, refusals and failures come from the window's store. Once the state is hydrated,
 * the conversation panes stay mounted and are only told whether they are visible, whereas the
 * management page exists only on routes other than the chat. A chat that comes from an event or a
 * request enters the chat list first and is then chosen as a tab.
 */
import { type ReactNode, useMemo, useState } from 'react';
import { type Chat, chatRequests, workspaceRequests } from '../../shared/cloud/index.ts';
import { ClosedWebsites } from '../backups/index.ts';
import { ask, useChange } from '../cloud/index.ts';
import { Contained } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { pageEntry } from '../pages/index.ts';
import { WorkbenchInspector } from '../repositories/index.ts';
import {
  NavigationContext,
  SelectedWebsiteContext,
  useChatList,
  useMovedText,
  useNavigation,
  useStore,
  useWindowEvent,
  useWindowFailure,
  useWindowState,
  useWindowStore,
  useWorkspace,
} from '../window/index.ts';
import { AgentActions } from './agent/index.tsx';
import { CloseTabDialog } from './close-tab-dialog.tsx';
import { CommandMenu } from './command-menu/index.tsx';
import { ContextDrawer, ContextPanel } from './context-side.tsx';
import { RenameConversation } from './conversation/rename-conversation.tsx';
import { EndedAccounts } from './ended-accounts.tsx';
import { LoadingBlock } from './loading-block.tsx';
import { ManagementPage } from './management-page.tsx';
import { NavigationDrawer, NavigationPanel } from './navigation-side.tsx';
import { NoticeBar } from './notice-bar.tsx';
import { WorkbenchPanes } from './panes/index.ts';
import { shownSides } from './side-panels.ts';
import { WorkbenchSidebar } from './sidebar/index.tsx';
import { StatusBar } from './status-bar.tsx';
import { TabSurface } from './tab-surface.tsx';
import { useEmbeddedChat } from './use-embedded-chat.ts';
import { useNewWorkbench } from './use-new-workbench.ts';
import { useShortcuts } from './use-shortcuts.ts';
import { useWebsiteRequest, type WebsiteRequest } from './use-website-request.ts';
import { useWindowSize } from './use-window-size.ts';
import { WorkbenchContext } from './use-workbench.ts';

type WorkbenchProps = {
  /** A website that the window wants selected. */
  websiteRequest: WebsiteRequest | undefined;
  /**
   * Also offered by the loading block, so it has to work while no workspace is known.
   */
  onNewWorkspace: () => void;
  onSignOut: () => void;
  /** The page beside the conversations. */
  children: ReactNode;
};

/** The main screen: websites on the left, their tabs in the middle, the website's context on the right. */
export function Workbench({ websiteRequest, onNewWorkspace, onSignOut, children }: WorkbenchProps) {
  const t = useT();
  const { orgId, data, ready } = useWorkspace();
  const { route } = useNavigation();
  const store = useWindowStore();
  // An empty text means that nothing has failed. While isAway is set, the loading block is not
  // told of a failure even if there is a text, and the notice bar keeps its retry.
  const failure = useWindowFailure();
  const refusal = useWindowState((state) => state.refusal);
  const moved = useMovedText();
  // An empty orgId means that there is no workspace only once the list has loaded. With '' and
  // false, the loading block still gets hasWorkspace as true; with '' and true it gets false.
  const workspacesLoaded = useWindowState((state) => state.workspacesLoaded);
  const chats = useChatList();
  const workbench = useNewWorkbench();
  const state = useStore(workbench);
  const { layout, hydrated, notice, renamed } = state;
  // Depends on both the stored state and the window's size, so either can turn a panel into a
  // drawer. The value of rightDrawer is also the drawer's size, such as 'brief', and is undefined
  // or otherwise falsy without one.
  const side = shownSides(state, useWindowSize());
  const { navigate, selectWebsite } = workbench;
  // The same object until route or navigate changes. A new one at each render would make every
  // reader of the navigation context render again with this component.
  const navigation = useMemo(() => ({ route, navigate }), [route, navigate]);

  // Undefined if nothing is selected or the selected id is not among the workspace's websites. The
  // heading then names the general workspace, and the inspector and the management page get no
  // website.
  const website = data.sites.find(({ id }) => id === layout.selectedSite);
  const isChatPage = route.page === 'chat';
  /** Before, nothing is said of the workspace: it could be wrong. */
  const isKnown = ready && hydrated;
  // A page whose entry says nothing of setup counts as none. The embedded chat reaches the panes
  // only where the entry has showsChat.
  const { isSetup = false, showsChat } = pageEntry(route.page);
  const setup = useEmbeddedChat(workbench);
  // State rather than refs: when a side hands over its element, this renders again and the
  // management page gets the new target. Panel and drawer each have a host of their own, and the
  // drawer's is taken whenever there is a right drawer.
  const [panelHost, setPanelHost] = useState<HTMLElement | null>(null);
  const [drawerHost, setDrawerHost] = useState<HTMLElement | null>(null);

  useShortcuts(workbench, isChatPage);
  useWebsiteRequest(websiteRequest, orgId, data, selectWebsite);
  // The event can name a workspace other than the one on show, so a chat is dropped if its
  // workspace differs, if it has no id, or if its website is not in the present data. With only
  // website 'a' loaded, a chat of website 'b' is ignored, while one without a website passes.
  useWindowEvent('trellane:open-task-chat', (asked: { orgId: string; chat: Chat }) => {
    const { chat } = asked;
    if (asked.orgId !== orgId || !chat?.id) return;
    if (chat.site_id && !data.sites.some(({ id }) => id === chat.site_id)) return;
    // Included first, since the chat may be new to the list when its tab is chosen.
    chats.include(orgId, chat);
    workbench.tabs.chooseChat(chat);
  });
  useChange(workspaceRequests.snapshot, { org: orgId }, () => store.refresh({ silent: true }));

  // The tab is chosen only after the service has answered. A failed request is not caught here, so
  // it rejects for the caller and leaves list and tabs as they were.
  async function openWebsiteChat(siteId: string) {
    const chat = await ask(chatRequests.getStarted, { org: orgId, site: siteId });
    chats.include(orgId, chat);
    workbench.tabs.chooseChat(chat);
  }

  // One element for both the panel and the drawer. Each place mounts its own instance, so state
  // kept inside the sidebar does not carry over from one to the other.
  const sidebar = (
    <Contained>
      <WorkbenchSidebar onNewWorkspace={onNewWorkspace} onSignOut={onSignOut} />
    </Contained>
  );
  // The key joins workspace and website, so a change of either mounts the inspector anew and no
  // local state of the former website remains. Until the workspace is known this is false, and the
  // sides render empty.
  const documents = isKnown && (
    <Contained key={`${orgId} ${website?.id}`}>
      <WorkbenchInspector
        site={website}
        onOpenDocument={workbench.openDocument}
        onOpenSkill={workbench.openSkill}
      />
    </Contained>
  );

  // On the chat page, before the workspace is known, the notice bar offers a retry only while
  // isAway is set, as the loading block has its own. The command menu is keyed like the inspector,
  // but by the selected id itself, even if no website matches it.
  return (
    <WorkbenchContext value={workbench}>
      <NavigationContext value={navigation}>
        <div
          className="workbench"
          data-navigation={layout.leftOpen ? 'open' : 'closed'}
          data-desktop={window.trellane ? true : undefined}
        >
          <div className="workbench-body">
            {side.leftPanel && <NavigationPanel>{sidebar}</NavigationPanel>}
            <main className="workbench-centre">
              {side.rightDrawer && (
                <ContextDrawer
                  size={side.rightDrawer}
                  isOnboarding={isSetup}
                  setupChats={setDrawerHost}
                >
                  {documents}
                </ContextDrawer>
              )}
              <NoticeBar
                error={failure.text}
                notice={refusal || moved || (notice?.text ?? '')}
                isCalm={!refusal && moved !== ''}
                onDismiss={() => {
                  // Clears just the message on show, in the order in which the notice above is
                  // picked. With both a refusal and a moved text, the first dismissal removes the
                  // refusal and the moved text then appears.
                  if (refusal) store.refuse('');
                  else if (moved) store.hasArrived();
                  else workbench.change({ notice: undefined });
                }}
                onRetry={isChatPage && !isKnown && !failure.isAway ? undefined : failure.retry}
              />
              {ready && (
                <Contained>
                  <EndedAccounts />
                  <ClosedWebsites />
                </Contained>
              )}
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
                    embeddedChat={showsChat ? setup.embeddedChat : undefined}
                    runningTabs={state.runningTabs}
                    renderTab={(tab, isShown) => (
                      <Contained>
                        <TabSurface tab={tab} isShown={isShown} />
                      </Contained>
                    )}
                    {...workbench.panes}
                  />
                )}
                {isChatPage && !isKnown && (
                  <LoadingBlock
                    failed={failure.text !== '' && !failure.isAway}
                    hasWorkspace={orgId !== '' || !workspacesLoaded}
                    onRetry={() => store.retry()}
                    onNewWorkspace={onNewWorkspace}
                  />
                )}
                {!isChatPage && (
                  <ManagementPage
                    website={website}
                    attachChat={setup.attach}
                    setupPanel={{
                      target: side.rightDrawer ? drawerHost : panelHost,
                      isBrief: side.rightDrawer === 'brief',
                      reveal: workbench.side.revealRight,
                      fold: side.rightDrawer ? workbench.side.foldRightDrawer : undefined,
                    }}
                  >
                    <SelectedWebsiteContext
                      value={{ selectedSiteId: website?.id, selectWebsite, openWebsiteChat }}
                    >
                      {children}
                    </SelectedWebsiteContext>
                  </ManagementPage>
                )}
              </div>
            </main>
            {side.rightPanel && (
              <ContextPanel isOnboarding={isSetup} setupChats={setPanelHost}>
                {documents}
              </ContextPanel>
            )}
          </div>
          <Contained isAbove>
            <AgentActions />
          </Contained>
          <Contained>
            <StatusBar onSettings={() => navigate('settings')} />
          </Contained>
          <NavigationDrawer open={side.leftDrawer}>{sidebar}</NavigationDrawer>
          <Contained key={`${orgId} ${layout.selectedSite}`} isAbove>
            <CommandMenu />
          </Contained>
          <Contained isAbove>
            {renamed && (
              <RenameConversation
                key={renamed.id}
                orgId={orgId}
                chat={renamed}
                onSaved={(title) => chats.rename(orgId, renamed.id, title)}
                onClose={() => workbench.change({ renamed: undefined })}
              />
            )}
            <CloseTabDialog />
          </Contained>
        </div>
      </NavigationContext>
    </WorkbenchContext>
  );
}
