import { SquareTerminal } from 'lucide-react';
import { lazy, Suspense } from 'react';
import type { TerminalProgram } from '../../shared/bridge/index.ts';
import type { CloudDocument } from '../../shared/cloud/index.ts';
import { canWrite } from '../chat/index.tsx';
import { Empty, Loading } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { ContextSurface } from '../repositories/index.ts';
import { useAi, usePerson, useWorkspace } from '../window/index.ts';
import { ChatSetupGate } from './conversation/chat-setup-gate.tsx';
import {
  WorkbenchConversation,
  type WorkbenchConversationProps,
} from './conversation/workbench-conversation.tsx';
import { GENERAL, type WorkbenchTab } from './layout/index.ts';
import { useIsDrawn } from './use-is-drawn.ts';

type TabSurfaceProps = WorkbenchConversationProps & {
  /** The tab's website is the selected one. */
  isOnScreen: boolean;
  /** A terminal is drawn only while somebody sees it; its process goes on without. */
  showsTerminal: boolean;
  isChatPage: boolean;
  openTerminal: (program: TerminalProgram, newConversation?: boolean) => void;
  onConnections: () => void;
  onOpenDocument: (document: Pick<CloudDocument, 'path' | 'title'>) => void;
  /** What the tab shows has another title now. */
  onTitle: (tab: WorkbenchTab, title: string) => void;
};

/** With its emulator it is as large as a page, and many people never open one. */
const TerminalSurface = lazy(async () => {
  const terminal = await import('../terminal/index.ts');
  return { default: terminal.TerminalSurface };
});

const SkillPage = lazy(async () => ({
  default: (await import('../skills/index.tsx')).SkillPage,
}));

/** What a tab shows, by its kind. */
export function TabSurface({
  isOnScreen,
  showsTerminal,
  isChatPage,
  openTerminal,
  onConnections,
  onOpenDocument,
  onTitle,
  ...conversation
}: TabSurfaceProps) {
  const { tab } = conversation;
  const { providers, isKnown } = useAi();
  const { orgId, data } = useWorkspace();
  const userId = usePerson().id;
  const isDrawn = useIsDrawn(tab, isOnScreen);
  if (!isDrawn) return null;
  switch (tab.kind) {
    case 'chat':
      return (
        <ChatSetupGate
          aiKnown={isKnown}
          aiReady={providers.some(canWrite)}
          setup={!isChatPage}
          onSetup={onConnections}
        >
          <WorkbenchConversation {...conversation} />
        </ChatSetupGate>
      );
    case 'terminal':
      if (tab.siteId === GENERAL) return <NoWebsite />;
      return showsTerminal ? (
        <Suspense fallback={<OpeningTerminal />}>
          <TerminalSurface
            key={`${userId}:${orgId}:${tab.id}`}
            orgId={orgId}
            siteId={tab.siteId}
            tabId={tab.id}
            initialProgram={tab.terminalProgram ?? 'shell'}
            openTerminal={openTerminal}
          />
        </Suspense>
      ) : null;
    case 'context':
      return (
        <ContextSurface
          site={data.sites.find(({ id }) => id === tab.siteId)}
          documentPath={tab.documentPath}
          onTitle={(title) => onTitle(tab, title)}
          onOpen={(path) => onOpenDocument({ path, title: path.split('/').at(-1) ?? '' })}
        />
      );
    case 'skill':
      return tab.skillId ? (
        <Suspense>
          <SkillPage
            key={`${orgId} ${tab.skillId}`}
            orgId={orgId}
            skillId={tab.skillId}
            {...(tab.siteId !== GENERAL && { siteId: tab.siteId })}
          />
        </Suspense>
      ) : null;
  }
}

function OpeningTerminal() {
  const t = useT();
  return <Loading className="p-4">{t('common.WorkbenchOpeningTerminal')}</Loading>;
}

function NoWebsite() {
  const t = useT();
  return (
    <Empty
      className="h-full"
      icon={SquareTerminal}
      title={t('common.WorkbenchChooseAWebsite')}
      text={t('common.WorkbenchOpenTerminalInAWebsiteS')}
    />
  );
}
