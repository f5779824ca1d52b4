import { SquareTerminal } from 'lucide-react';
import type { CloudDocument } from '../../shared/cloud/index.ts';
import { Empty, EmptyDescription, EmptyHeader, EmptyMedia, EmptyTitle } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { NotBuilt } from '../not-built.tsx';
import { ChatSetupGate } from './conversation/chat-setup-gate.tsx';
import {
  WorkbenchConversation,
  type WorkbenchConversationProps,
} from './conversation/workbench-conversation.tsx';
import { DocumentList } from './documents/document-list.tsx';
import { DocumentSurface } from './documents/document-surface.tsx';
import { GENERAL } from './layout/index.ts';

type TabSurfaceProps = WorkbenchConversationProps & {
  /** A terminal is drawn only while somebody sees it; its process goes on without. */
  showsTerminal: boolean;
  isChatPage: boolean;
  onConnections: () => void;
  onOpenDocument: (document: CloudDocument) => void;
};

/** What a tab shows, by its kind. */
export function TabSurface({
  showsTerminal,
  isChatPage,
  onConnections,
  onOpenDocument,
  ...conversation
}: TabSurfaceProps) {
  const { tab, providers } = conversation;
  switch (tab.kind) {
    case 'chat':
      return (
        <ChatSetupGate
          aiReady={providers.some(({ connected, models }) => connected && models.length > 0)}
          setup={!isChatPage}
          onSetup={onConnections}
        >
          <WorkbenchConversation {...conversation} />
        </ChatSetupGate>
      );
    case 'terminal':
      if (tab.siteId === GENERAL) return <NoWebsite />;
      return showsTerminal ? <NotBuilt screen="The terminal" /> : null;
    case 'context': {
      const siteId = tab.siteId === GENERAL ? undefined : tab.siteId;
      const { orgId } = conversation;
      return siteId && tab.documentPath ? (
        <DocumentSurface orgId={orgId} siteId={siteId} documentPath={tab.documentPath} />
      ) : (
        <DocumentList orgId={orgId} siteId={siteId} onOpen={onOpenDocument} />
      );
    }
    case 'skill':
      return <NotBuilt screen="The skill" />;
  }
}

function NoWebsite() {
  const t = useT();
  return (
    <Empty className="h-full">
      <EmptyHeader>
        <EmptyMedia variant="icon">
          <SquareTerminal />
        </EmptyMedia>
        <EmptyTitle>{t('common.WorkbenchChooseAWebsite')}</EmptyTitle>
        <EmptyDescription>{t('common.WorkbenchOpenTerminalInAWebsiteS')}</EmptyDescription>
      </EmptyHeader>
    </Empty>
  );
}
