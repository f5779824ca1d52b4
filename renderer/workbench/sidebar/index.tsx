/*
 * Puts the sidebar together: search, setup and main pages on top, then one scrolling area with
 * websites and conversations, then the account menu. The scrolling nav is shared by both lists:
 * RowWindow finds it by its data-row-scroller attribute, and its key handler moves the focus
 * across the rows of both. The lists wait for the workspace data and for the workbench state.
 */
import { Rocket, Search } from 'lucide-react';
import { useRef } from 'react';
import { useT } from '../../language/index.ts';
import { pageEntry } from '../../pages/index.ts';
import { AwaitsAccess } from '../../websites/index.ts';
import { useNavigation, useWorkspace } from '../../window/index.ts';
import { RowButton } from '../row-button.tsx';
import { useWorkbench, useWorkbenchState } from '../use-workbench.ts';
import { AccountMenu } from './account-menu.tsx';
import { Conversations } from './conversations.tsx';
import { NavigationList } from './navigation-list.tsx';
import { moveWithinRows } from './row-keys.ts';
import { Websites, WebsitesHeading } from './websites.tsx';

type WorkbenchSidebarProps = { onNewWorkspace: () => void; onSignOut: () => void };

/**
 * Picks the shortcut hint on the search button and nothing else; the key press itself is not
 * handled here.
 */
const onMac = navigator.platform.startsWith('Mac');

/** The workbench's navigation. */
export function WorkbenchSidebar({ onNewWorkspace, onSignOut }: WorkbenchSidebarProps) {
  const t = useT();
  const workbench = useWorkbench();
  // Until this and ready are both true the nav is drawn without rows, so its ref and key handler
  // are in place before the lists arrive.
  const hydrated = useWorkbenchState((state) => state.hydrated);
  const { data, ready } = useWorkspace();
  // The setup row is current for whichever page has isSetup in its entry, not just for the page
  // that the row leads to.
  const { route, navigate } = useNavigation();
  // The heading of the websites stands outside the scrolling nav, so it needs this ref to take the
  // lists back to the top.
  const lists = useRef<HTMLElement>(null);
  return (
    <div className="sidebar">
      <div className="py-2">
        <button type="button" className="row-button" onClick={workbench.openMenu}>
          <Search />
          <span className="flex-1">{t('common.SidebarSearch')}</span>
          <kbd>{onMac ? '⌘ K' : 'Ctrl K'}</kbd>
        </button>
        <RowButton
          icon={<Rocket />}
          isCurrent={pageEntry(route.page).isSetup}
          onClick={() => navigate('get-started')}
        >
          {t('onboarding.GetStartedEntryGetStarted')}
        </RowButton>
        <NavigationList />
      </div>
      <WebsitesHeading onPress={() => lists.current?.scrollTo({ top: 0 })} />
      <nav
        ref={lists}
        aria-label={t('common.SidebarWebsiteSessions')}
        className="sidebar-lists"
        data-row-scroller
        onKeyDown={moveWithinRows}
      >
        {ready && hydrated && (
          <>
            <Websites />
            {data.awaits_access && (
              <div className="px-3 py-2 text-small">
                <AwaitsAccess />
              </div>
            )}
            <Conversations />
          </>
        )}
      </nav>
      <AccountMenu onNewWorkspace={onNewWorkspace} onSignOut={onSignOut} />
    </div>
  );
}
