import { useState } from 'react';
import {
  type Chat,
  chatRequests,
  type Website,
  type WorkspaceSnapshot,
} from '../../shared/cloud/index.ts';
import { ask, isSuperseded } from '../cloud/index.ts';
import { Failure } from '../kit/index.ts';
import { t, useT } from '../language/index.ts';
import { useTriedLoad } from '../window/index.ts';
import type { CreateChat } from './conversation.ts';
import type { OpenDocument } from './conversation-context.ts';
import { KeptConversation } from './kept-conversation.tsx';
import { savedThread } from './saved-thread.ts';
import { TaskConversation } from './task-conversation.tsx';
import type { ThreadMessage } from './thread/messages.ts';

export { formatTokens } from './activity/summary.ts';
export {
  BackgroundChatScope,
  forgetConversations,
  handWordsOn,
  leaveNewConversation,
  leaveWebsite,
} from './kept-conversations.tsx';
export {
  launchConversation,
  queueConversationLaunch,
  queueDiscoveryLaunch,
} from './launch/launch-queue.ts';
export { openHostingDiscovery } from './launch/open-hosting-discovery.ts';
export { canWrite, lateTool, readyAi } from './may-send.ts';
export { AiConnections } from './models/ai-connections.tsx';
export {
  PermissionToRead,
  ProviderInteraction,
  permissionSentence,
} from './provider-prompts/index.tsx';
export { proposalApplied, type TaskProposal, taskProposal } from './task-proposal.ts';
export { waitingPlace } from './unsent-words.ts';

/** A saved message to bring into view; a new record asks again. */
export type MessageTarget = {
  chatId: string;
  messageId: string;
  /** The person has seen it, and does something else. */
  onLeft: () => void;
};

export type ChatPanelProps = {
  orgId: string;
  /** None for a new conversation. */
  chat: Chat | undefined;
  /** The tab that shows it. */
  tabId: string;
  reportChatId: string | undefined;
  site: Website | undefined;
  websiteGrant: WorkspaceSnapshot['website_grants'][number] | undefined;
  websiteKey?: WorkspaceSnapshot['website_keys'][number] | undefined;
  /** Placed in the composer once, while the conversation and the composer are empty. */
  initialDraft: string;
  messageTarget: MessageTarget | undefined;
  /** Saves a new conversation before its first message is sent; a failure fails that message. */
  onCreate: CreateChat;
  /** Told of the new conversation that was saved, also when that happened while nobody saw its tab. */
  onCreated?: (chat: Chat) => void;
  onBusy: (running: boolean) => void;
  onOpenDocument?: OpenDocument;
  /** Hands over the operation that stops the running response, and nothing when there is none. */
  onCancelReady: (cancel: (() => void) | undefined) => void;
  /** The Action that is discussed, where its page shows the conversation. */
  taskId?: string;
  /** Its tab lies behind another one. */
  isHidden?: boolean;
  /** Nothing can be written: while the Action has unsaved changes, or only for a moment. */
  composerDisabled?: 'changes' | 'moment' | undefined;
  /** What was being written to the Action's worker when it ended, and what had come of it from this field. */
  workerDraft?: { text: string; discussed?: string | undefined };
  /** Told what stands in the message field. */
  onDraft?: (text: string) => void;
};

/** One whole conversation: a saved one with its messages, or a new one. */
export function ChatPanel(props: ChatPanelProps) {
  const { orgId, chat, taskId } = props;
  if (taskId) return <TaskConversation {...props} taskId={taskId} />;
  return chat ? (
    <SavedChat key={`${orgId} ${chat.id}`} {...props} chat={chat} />
  ) : (
    <KeptConversation key={`${orgId} new`} {...props} history={nothing} />
  );
}

const nothing: readonly ThreadMessage[] = [];

type Loaded = { taskId: string | undefined; history: readonly ThreadMessage[] };

function SavedChat(props: ChatPanelProps & { chat: Chat }) {
  const { orgId, chat } = props;
  const text = useT();
  const [loaded, setLoaded] = useState<Loaded>();
  const { failure, retry } = useTriedLoad(async (isWanted) => {
    const next = await read(orgId, chat.id);
    if (isWanted()) setLoaded(next);
  }, `${orgId} ${chat.id}`);

  if (failure)
    return (
      <div className="flex h-full flex-col items-center justify-center gap-3 p-6 text-center">
        <Failure text={failure} retry={retry} retryText={text('chat.ChatPanelTryAgain')} />
      </div>
    );
  if (!loaded)
    return (
      <p
        role="status"
        className="after-a-moment flex h-full items-center justify-center text-muted"
      >
        {text('chat.ChatPanelLoadingConversation')}
      </p>
    );
  if (loaded.taskId) return <TaskConversation {...props} taskId={loaded.taskId} />;
  return <KeptConversation {...props} history={loaded.history} />;
}

/**
 * What the conversation belongs to, and its messages. Nothing is sent before both are known; that of an Action reads
 * its messages itself.
 */
async function read(org: string, chat: string): Promise<Loaded> {
  const saved = ask(chatRequests.messages, { org, chat }).catch(
    saying(t('chat.ChatPanelThisConversationCouldNotBeLoaded')),
  );
  saved.catch(() => {});
  const { task } = await ask(chatRequests.purpose, { org, chat }).catch(
    saying(t('chat.ChatPanelCouldNotIdentifyThisConversationTry')),
  );
  if (task) return { taskId: task.id, history: nothing };
  return { taskId: undefined, history: savedThread(org, chat, (await saved).messages) };
}

const saying = (sentence: string) => (failure: unknown) => {
  throw isSuperseded(failure) ? failure : new Error(sentence);
};
