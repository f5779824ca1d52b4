import type { AiSelection, ProviderStatus } from '../../shared/bridge/index.ts';
import type { Chat, Website, WorkspaceSnapshot } from '../../shared/cloud/index.ts';
import { NotBuilt } from '../not-built.tsx';

/** A saved message to bring into view; a new nonce asks again. */
export type MessageTarget = { chatId: string; messageId: string; nonce: number };

export type ChatPanelProps = {
  orgId: string;
  /** None for a new conversation. */
  chat: Chat | undefined;
  reportChatId: string | undefined;
  site: Website | undefined;
  websiteGrant: WorkspaceSnapshot['website_grants'][number] | undefined;
  providers: readonly ProviderStatus[];
  selection: AiSelection | undefined;
  busy: boolean;
  /** Placed in the composer once, while the conversation and the composer are empty. */
  initialDraft: string;
  messageTarget: MessageTarget | undefined;
  onSelectModel: (selection: AiSelection) => void;
  onManageProviders: () => void;
  /** Saves a new conversation before its first message is sent; a failure fails that message. */
  onCreate: (title: string) => Promise<Chat>;
  onBusy: (running: boolean) => void;
  /** Hands over the operation that stops the running response, and nothing when there is none. */
  onCancelReady: (cancel: (() => void) | undefined) => void;
};

/** One whole conversation. */
export const ChatPanel = (_: ChatPanelProps) => <NotBuilt screen="The conversation" />;
