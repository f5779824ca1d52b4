import { ArrowLeft, PanelLeft, PanelRight } from 'lucide-react';
import { type ReactNode, useLayoutEffect, useRef } from 'react';
import type { Website } from '../../shared/cloud/index.ts';
import { Button, IconButton } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { pageEntry, pageTitle } from '../pages/index.ts';
import {
  type AttachOnboardingChat,
  OnboardingChatContext,
  type SetupPanel,
  SetupPanelContext,
  useNavigation,
  useWorkspace,
} from '../window/index.ts';
import { useWorkbench } from './use-workbench.ts';

type ManagementPageProps = {
  website: Website | undefined;
  attachChat: AttachOnboardingChat;
  setupPanel: SetupPanel;
  children: ReactNode;
};

/** Every page but the conversations: a header, and the page below it. */
export function ManagementPage({ website, attachChat, setupPanel, children }: ManagementPageProps) {
  const t = useT();
  const { side, backToTabs } = useWorkbench();
  const { route } = useNavigation();
  const { data } = useWorkspace();
  const { isSetup, showsChat } = pageEntry(route.page);
  const isStudied = Boolean(website?.studied_at && website.study_revision);
  const { page, section, hostingId } = route;
  const content = useRef<HTMLDivElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: whatever is opened begins at its top
  useLayoutEffect(() => {
    content.current?.scrollTo({ top: 0 });
  }, [page, section, hostingId, website?.id]);
  return (
    <div className="management-page">
      <header className="page-header">
        <IconButton
          label={t('common.WorkbenchToggleNavigation')}
          className="wb-icon reveal-navigation"
          data-ui-action="toggle-navigation"
          onClick={side.toggleLeft}
        >
          <PanelLeft />
        </IconButton>
        <p tabIndex={-1} className="page-name">
          {pageTitle(route, data)}
        </p>
        <Button variant="ghost" size="sm" className="ml-auto" onClick={backToTabs}>
          <ArrowLeft />
          {website && !isStudied
            ? t('common.WorkbenchBackToWebsite')
            : t('common.WorkbenchBackToConversation')}
        </Button>
        <IconButton
          label={
            isSetup
              ? t('common.WorkbenchToggleSetupChats')
              : t('common.WorkbenchToggleWebsiteContext')
          }
          data-ui-action="toggle-context"
          onClick={side.toggleRight}
        >
          <PanelRight />
        </IconButton>
      </header>
      <div ref={content} className="page-scroller">
        <OnboardingChatContext value={showsChat ? attachChat : undefined}>
          <SetupPanelContext value={isSetup ? setupPanel : undefined}>{children}</SetupPanelContext>
        </OnboardingChatContext>
      </div>
    </div>
  );
}
