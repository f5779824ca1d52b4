import { Rocket, Search } from 'lucide-react';
import { useRef } from 'react';
import type { Chat } from '../../../shared/cloud/index.ts';
import { useT } from '../../language/index.ts';
import { type Page, pageEntry } from '../../pages/index.ts';
import { AwaitsAccess } from '../../websites/index.ts';
import { useNavigation, useWorkspace } from '../../window/index.ts';
import type { WorkbenchTab } from '../layout/index.ts';
import { RowButton } from '../row-button.tsx';
import { AccountMenu } from './account-menu.tsx';
import { Conversations } from './conversations.tsx';
import { NavigationList } from './navigation-list.tsx';
import { moveWithinRows } from './row-keys.ts';
import { Websites, WebsitesHeading } from './websites.tsx';

type WorkbenchSidebarProps = {
  /** The workspace and what is selected in it have been read. */
  isKnown: boolean;
  selectedSite: string;
  /** What the active tab of the selected website shows. */
  activeChatId: string | undefined;
  activeTerminalId: string | undefined;
  terminalConversations: readonly WorkbenchTab[];
  onSearch: () => void;
  onNavigate: (page: Page) => void;
  onNewChat: () => void;
  onSite: (siteId: string) => void;
  onSitePage: (siteId: string, page: 'site-actions' | 'website-settings') => void;
  onTerminal: (tab: WorkbenchTab) => void;
  onChat: (chat: Chat) => void;
  onRename: (chat: Chat) => void;
  onWorkspace: (orgId: string) => void;
  onNewWorkspace: () => void;
  onSignOut: () => void;
};

const onMac = navigator.platform.startsWith('Mac');

/** The workbench's navigation. It keeps nothing itself and reports every click. */
export function WorkbenchSidebar(props: WorkbenchSidebarProps) {
  const t = useT();
  const { selectedSite, onNavigate } = props;
  const { data } = useWorkspace();
  const { page } = useNavigation().route;
  const isChatPage = page === 'chat';
  const lists = useRef<HTMLElement>(null);
  return (
    <div className="sidebar">
      <div className="py-2">
        <button type="button" className="row-button" onClick={props.onSearch}>
          <Search />
          <span className="flex-1">{t('common.SidebarSearch')}</span>
          <kbd>{onMac ? '⌘ K' : 'Ctrl K'}</kbd>
        </button>
        <RowButton
          icon={<Rocket />}
          isCurrent={pageEntry(page).isSetup}
          onClick={() => onNavigate('get-started')}
        >
          {t('onboarding.GetStartedEntryGetStarted')}
        </RowButton>
        <NavigationList page={page} onNavigate={onNavigate} />
      </div>
      <WebsitesHeading
        onPress={() => lists.current?.scrollTo({ top: 0 })}
        onNewChat={props.onNewChat}
      />
      <nav
        ref={lists}
        aria-label={t('common.SidebarWebsiteSessions')}
        className="sidebar-lists"
        data-row-scroller
        onKeyDown={moveWithinRows}
      >
        {props.isKnown && (
          <>
            <Websites
              websites={data.sites}
              selectedSite={selectedSite}
              onSite={props.onSite}
              onSitePage={props.onSitePage}
            />
            {data.awaits_access && (
              <div className="px-3 py-2 text-small">
                <AwaitsAccess />
              </div>
            )}
            <Conversations
              selectedSite={selectedSite}
              terminals={props.terminalConversations}
              chats={data.chats}
              activeChatId={isChatPage ? props.activeChatId : undefined}
              activeTerminalId={isChatPage ? props.activeTerminalId : undefined}
              onTerminal={props.onTerminal}
              onChat={props.onChat}
              onRename={props.onRename}
            />
          </>
        )}
      </nav>
      <AccountMenu
        onNavigate={onNavigate}
        onWorkspace={props.onWorkspace}
        onNewWorkspace={props.onNewWorkspace}
        onSignOut={props.onSignOut}
      />
    </div>
  );
}
