/*
 * Chooses what to draw for a tab by its kind: a conversation, a terminal, a document or a skill.
 * Whether it is drawn at all is settled first, from its visibility and its website. After that,
 * terminals have a stricter rule of their own, while the other kinds stay as long as the tab is
 * drawn. Terminal and skill code is loaded on first use.
 */
import { SquareTerminal } from 'lucide-react';
import { lazy, Suspense } from 'react';
import { Empty, Loading } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { ContextSurface } from '../repositories/index.ts';
import { hostingForSetupChat } from '../setup-chats/index.ts';
import { useNavigation, usePerson, useWorkspace } from '../window/index.ts';
import { ChatSetupGate } from './conversation/chat-setup-gate.tsx';
import { WorkbenchConversation } from './conversation/workbench-conversation.tsx';
import { activeIn, GENERAL, type WorkbenchLayout, type WorkbenchTab } from './layout/index.ts';
import { useIsDrawn } from './use-is-drawn.ts';
import { useWorkbench, useWorkbenchState } from './use-workbench.ts';

type TabSurfaceProps = {
  tab: WorkbenchTab;
  /** The person sees it. */
  isShown: boolean;
};

/** With its emulator it is as large as a page, and many people never open one. */
const TerminalSurface = lazy(async () => {
  // React's lazy expects a module with a default export, so the named component is wrapped as one.
  const terminal = await import('../terminal/index.ts');
  return { default: terminal.TerminalSurface };
});

const SkillPage = lazy(async () => ({
  default: (await import('../skills/index.tsx')).SkillPage,
}));

/** What a tab shows, by its kind. */
export function TabSurface({ tab, isShown }: TabSurfaceProps) {
  const workbench = useWorkbench();
  const layout = useWorkbenchState((state) => state.layout);
  const { orgId, data } = useWorkspace();
  const { route, navigate } = useNavigation();
  const userId = usePerson().id;
  const isChatPage = route.page === 'chat';
  const isOfShownSite = tab.siteId === layout.selectedSite;
  const isDrawn = useIsDrawn(tab, isShown || isOfShownSite);
  // Stands after all the hooks, because React needs the same hooks to run in each rendering,
  // including those that draw nothing.
  if (!isDrawn) return null;
  switch (tab.kind) {
    // A tab without a chat yet has no hosting to look up, so its empty chatId is passed on as it
    // is.
    case 'chat':
      return (
        <ChatSetupGate setup={!isChatPage} onSetup={() => navigate('settings', 'connections')}>
          <WorkbenchConversation
            tab={tab}
            isShown={isShown}
            hostingId={tab.chatId && hostingForSetupChat({ userId, orgId }, tab.chatId)}
          />
        </ChatSetupGate>
      );
    case 'terminal':
      if (tab.siteId === GENERAL) return <NoWebsite />;
      // With an AI terminal active on the chat page, a shell tab of the same website stays mounted
      // though it is hidden; a hidden AI terminal is taken down. The key holds person,
      // organisation and tab, so a change of any of them starts a new surface instead of reusing
      // one that belongs to another.
      return isShown || (isChatPage && isOfShownSite && isShellBeside(tab, layout)) ? (
        <Suspense fallback={<OpeningTerminal />}>
          <TerminalSurface
            key={`${userId}:${orgId}:${tab.id}`}
            orgId={orgId}
            siteId={tab.siteId}
            tabId={tab.id}
            initialProgram={tab.terminalProgram ?? 'shell'}
            openTerminal={(...asked) => workbench.tabs.openWebsiteTerminal(...asked)}
          />
        </Suspense>
      ) : null;
    // The surface reports its title back to the tab. A document opened from inside it is named
    // after the last part of its path: docs/setup.md becomes setup.md.
    case 'context':
      return (
        <ContextSurface
          site={data.sites.find(({ id }) => id === tab.siteId)}
          documentPath={tab.documentPath}
          onTitle={(title) => workbench.patchTab(tab, { title })}
          onOpen={(path) => workbench.openDocument({ path, title: path.split('/').at(-1) ?? '' })}
        />
      );
    // Another skill or organisation changes the key and starts the page afresh. For GENERAL the
    // siteId property is left out entirely, not passed as undefined.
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

/** A terminal is drawn only while somebody sees it; its process goes on without. A shell stays beside the AI's. */
const isShellBeside = ({ terminalProgram = 'shell' }: WorkbenchTab, layout: WorkbenchLayout) =>
  terminalProgram === 'shell' && activeIn(layout).tab?.kind === 'terminal';

/**
 * Fills the tab while the terminal's code is still loading.
 */
function OpeningTerminal() {
  const t = useT();
  return <Loading className="p-4">{t('common.WorkbenchOpeningTerminal')}</Loading>;
}

/**
 * Stands in for a terminal in a tab of the workspace as a whole, since a terminal needs a website
 * to run in.
 */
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
