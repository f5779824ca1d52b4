import type { ReactNode } from 'react';
import type { AiSelection, ProviderStatus, SignedInUser } from '../../shared/bridge/index.ts';
import type { Chat, WorkspaceRow, WorkspaceSnapshot } from '../../shared/cloud/index.ts';
import type { Page } from '../routes/index.ts';
import type { WebsiteRequest } from './use-website-request.ts';

export type Navigate = (page: Page, section?: string, detail?: string) => void;

/** What a page can do with the workbench around it. */
type PageCommands = {
  selectedSiteId: string | undefined;
  selectWebsite: (siteId: string) => void;
  /** Opens the conversation that leads through a website's first steps. */
  openWebsiteChat: (siteId: string) => Promise<void>;
};

export type WorkbenchProps = {
  user: SignedInUser;
  workspaces: readonly WorkspaceRow[];
  /** Empty while no workspace is selected. */
  orgId: string;
  data: WorkspaceSnapshot;
  /** The snapshot is the selected workspace's. */
  ready: boolean;
  page: Page;
  providers: readonly ProviderStatus[];
  selection: AiSelection | undefined;
  busy: boolean;
  error: string;
  titleOverride: string | undefined;
  websiteRequest: WebsiteRequest | undefined;
  /** The page beside the conversations. */
  children: (commands: PageCommands) => ReactNode;
  onSelectModel: (selection: AiSelection) => void;
  onWorkspace: (orgId: string) => void;
  onNewWorkspace: () => void;
  onSignOut: () => void;
  onNavigate: Navigate;
  onBusy: (running: boolean) => void;
  onRefresh: () => void;
  onChatCreated: (orgId: string, chat: Chat) => void;
  onChatRenamed: (orgId: string, chatId: string, title: string) => void;
};
