import { Globe, ListChecks, MessageCircle, Plus, Settings } from 'lucide-react';
import type { Website } from '../../../shared/cloud/index.ts';
import { IconButton } from '../../kit/index.ts';
import { useT } from '../../language/index.ts';
import { GENERAL } from '../layout/index.ts';
import { RowButton } from '../row-button.tsx';
import { ListHeading } from './list-heading.tsx';
import { RowWindow } from './row-window.tsx';

type WebsitesProps = {
  websites: readonly Website[];
  selectedSite: string;
  onSite: (siteId: string) => void;
  onSitePage: (siteId: string, page: 'site-actions' | 'website-settings') => void;
};

type WebsitesHeadingProps = { onPress: () => void; onNewChat: () => void };

export function WebsitesHeading({ onPress, onNewChat }: WebsitesHeadingProps) {
  const t = useT();
  return (
    <div className="flex items-center pt-3 pr-2">
      <ListHeading onPress={onPress}>{t('common.SidebarWebsites')}</ListHeading>
      <IconButton label={t('common.SidebarNewConversation')} size="icon-sm" onClick={onNewChat}>
        <Plus />
      </IconButton>
    </div>
  );
}

/** The workspace as a whole first, then its websites; the disabled ones by themselves. */
export function Websites({ websites, selectedSite, onSite, onSitePage }: WebsitesProps) {
  const t = useT();
  const general = t('common.InspectorGeneralWorkspace');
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
