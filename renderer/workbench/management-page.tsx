import { ArrowLeft, PanelLeft, PanelRight } from 'lucide-react';
import type { ReactNode } from 'react';
import type { Website } from '../../shared/cloud/index.ts';
import { Button, IconButton } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import type { Page } from '../routes/index.ts';
import { isOnboarding, isSetupSurface, mainNavigation } from './navigation.ts';
import {
  type AttachOnboardingChat,
  OnboardingChatContext,
  type SetupPanel,
  SetupPanelContext,
} from './setup-contexts.ts';

type ManagementPageProps = {
  page: Page;
  titleOverride: string | undefined;
  website: Website | undefined;
  onBack: () => void;
  onToggleNavigation: () => void;
  onToggleContext: () => void;
  attachChat: AttachOnboardingChat;
  setupPanel: SetupPanel;
  children: ReactNode;
};

/** Every page but the conversations: a header, and the page below it. */
export function ManagementPage({
  page,
  titleOverride,
  website,
  onBack,
  onToggleNavigation,
  onToggleContext,
  attachChat,
  setupPanel,
  children,
}: ManagementPageProps) {
  const t = useT();
  const isStudied = Boolean(website?.studied_at && website.study_revision);
  return (
    <div className="management-page">
      <header className="page-header">
        <IconButton
          label={t('common.WorkbenchToggleNavigation')}
          className="wb-icon reveal-navigation"
          data-ui-action="toggle-navigation"
          onClick={onToggleNavigation}
        >
          <PanelLeft />
        </IconButton>
        <h1 tabIndex={-1} className="truncate font-semibold text-strong">
          {titleOverride ?? pageTitle(page, t)}
        </h1>
        <Button variant="ghost" size="sm" className="ml-auto" onClick={onBack}>
          <ArrowLeft />
          {website && !isStudied
            ? t('common.WorkbenchBackToWebsite')
            : t('common.WorkbenchBackToConversation')}
        </Button>
        <IconButton
          label={
            isOnboarding(page)
              ? t('common.WorkbenchToggleSetupChats')
              : t('common.WorkbenchToggleWebsiteContext')
          }
          data-ui-action="toggle-context"
          onClick={onToggleContext}
        >
          <PanelRight />
        </IconButton>
      </header>
      <div className="min-h-0 flex-1 overflow-auto">
        <OnboardingChatContext value={isSetupSurface(page) ? attachChat : undefined}>
          <SetupPanelContext value={isOnboarding(page) ? setupPanel : undefined}>
            {children}
          </SetupPanelContext>
        </OnboardingChatContext>
      </div>
    </div>
  );
}

function pageTitle(page: Page, t: ReturnType<typeof useT>) {
  const entry = mainNavigation().find((item) => item.page === page);
  if (entry) return entry.title;
  if (isOnboarding(page)) return t('common.WorkbenchGetStarted');
  if (page === 'website-settings') return t('common.WorkbenchWebsiteSettings');
  if (page === 'site-actions') return t('common.WorkbenchWebsiteActions');
  return t('common.WorkbenchSettings');
}
