/*
 * Draws the heading of the websites and the rows below it: the whole workspace, the websites in
 * use, and a folded group of disabled ones. Pressing the workspace or a website in use chooses it
 * through the tab commands, which also show the chat page. The small buttons, and the disabled
 * rows, select the website and go to one of its own pages instead. The marked row follows the
 * selected site of the layout.
 */
import { Globe, ListChecks, MessageCircle, Plus, Settings } from 'lucide-react';
import { IconButton } from '../../kit/index.ts';
import { useT } from '../../language/index.ts';
import { useWorkspace } from '../../window/index.ts';
import { GENERAL } from '../layout/index.ts';
import { RowButton } from '../row-button.tsx';
import { useWorkbench, useWorkbenchState } from '../use-workbench.ts';
import { ListHeading } from './list-heading.tsx';
import { RowWindow } from './row-window.tsx';

/**
 * Stands outside the scrolling lists, so it cannot scroll its own parent as the conversations'
 * heading does; the caller does that in onPress.
 */
export function WebsitesHeading({ onPress }: { onPress: () => void }) {
  const workbench = useWorkbench();
  const t = useT();
  return (
    <div className="flex items-center pt-3 pr-2">
      <ListHeading onPress={onPress}>{t('common.SidebarWebsites')}</ListHeading>
      <IconButton
        label={t('common.SidebarNewConversation')}
        size="icon-sm"
        onClick={() => workbench.panes.onOpen('chat')}
      >
        <Plus />
      </IconButton>
    </div>
  );
}

/** The workspace as a whole first, then its websites; the disabled ones by themselves. */
export function Websites() {
  const t = useT();
  const workbench = useWorkbench();
  // Serves as chosenId of the list too, so a website that gets selected elsewhere is scrolled into
  // view. A disabled one is not among that list's items, and nothing moves for it.
  const selectedSite = useWorkbenchState(({ layout }) => layout.selectedSite);
  const { sites: websites } = useWorkspace().data;
  const onSite = (siteId: string) => workbench.choose((tabs) => tabs.chooseSite(siteId));
  // The page name says nothing about the website, so the selection has to be made before
  // navigating.
  function onSitePage(siteId: string, page: 'site-actions' | 'website-settings') {
    workbench.selectWebsite(siteId);
    workbench.navigate(page);
  }
  const general = t('common.InspectorGeneralWorkspace');
  // This test and the one for the windowed list are exact opposites, so a website appears in one
  // of the two places and never in both. With none disabled, the folded group is left out
  // altogether. Its rows lead straight to the settings and carry no mark for the current site.
  const disabled = websites.filter(({ status }) => status === 'disabled');
  return (
    <>
      <RowButton
        icon={<MessageCircle />}
        title={general}
        isCurrent={selectedSite === GENERAL}
        onClick={() => onSite(GENERAL)}
      >
        {general}
      </RowButton>
      <RowWindow
        items={websites.filter(({ status }) => status !== 'disabled')}
        chosenId={selectedSite}
      >
        {({ id, name }) => (
          <div key={id} className="sidebar-row">
            <RowButton
              icon={<Globe />}
              title={name}
              aria-keyshortcuts="ArrowRight"
              isCurrent={selectedSite === id}
              onClick={() => onSite(id)}
            >
              {name}
            </RowButton>
            <IconButton
              label={t('common.SidebarActionsForTemplate81', { value1: name })}
              size="icon-sm"
              tabIndex={-1}
              onClick={() => onSitePage(id, 'site-actions')}
            >
              <ListChecks />
            </IconButton>
            <IconButton
              label={t('common.SidebarSettingsForTemplate82', { value1: name })}
              size="icon-sm"
              tabIndex={-1}
              onClick={() => onSitePage(id, 'website-settings')}
            >
              <Settings />
            </IconButton>
          </div>
        )}
      </RowWindow>
      {disabled.length > 0 && (
        <details className="sidebar-disabled">
          <summary>
            {t('common.SidebarDisabledWebsites')}
            {disabled.length})
          </summary>
          {disabled.map(({ id, name }) => (
            <RowButton
              key={id}
              icon={<Globe />}
              title={t('common.SidebarSettingsForTemplate83', { value1: name })}
              onClick={() => onSitePage(id, 'website-settings')}
            >
              {name}
            </RowButton>
          ))}
        </details>
      )}
    </>
  );
}
