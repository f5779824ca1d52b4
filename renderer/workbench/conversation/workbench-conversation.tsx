import { useEffect, useState } from 'react';
import { type Chat, chatRequests, connectsWorkspace } from '../../../shared/cloud/index.ts';
import { ChatPanel, type MessageTarget } from '../../chat/index.tsx';
import { ask } from '../../cloud/index.ts';
import { HostingSetupChat } from '../../guided-connections/index.ts';
import { Failure } from '../../kit/index.ts';
import { ownedCopy, useLocale } from '../../language/index.ts';
import { hostingForSetupChat } from '../../setup-chats/index.ts';
import { useNavigation, usePerson, useWorkspace } from '../../window/index.ts';
import { GENERAL, type WorkbenchTab } from '../layout/index.ts';
import { TaskChatControl } from './task-chat-control.tsx';

export type WorkbenchConversationProps = {
  tab: WorkbenchTab;
  isShown: boolean;
  messageTarget: MessageTarget | undefined;
  onCreated: (tab: WorkbenchTab, chat: Chat) => void;
  onBusy: (tabId: string, running: boolean) => void;
  onController: (tabId: string, cancel: (() => void) | undefined) => void;
};

/** What a conversation tab shows. A new tab becomes a saved conversation with its first message. */
export function WorkbenchConversation({
  tab,
  isShown,
  messageTarget,
  onCreated,
  onBusy,
  onController,
}: WorkbenchConversationProps) {
  const { orgId, data } = useWorkspace();
  // The record that the tab started from: later snapshots must not begin the conversation anew.
  const [startingChat] = useState(() => data.chats.find(({ id }) => id === tab.chatId));
  const draft = useFirstDraft(orgId, tab.chatId, startingChat?.onboarding_version);
  useLocale();
  const siteId = tab.siteId === GENERAL ? null : tab.siteId;
  const { id: userId } = usePerson();
  const { navigate } = useNavigation();
  const hostingId = tab.chatId && hostingForSetupChat({ userId, orgId }, tab.chatId);
  const hosting = data.hosting.find(({ id }) => id === hostingId);
  const mayConnect = connectsWorkspace(data);
  return (
    <div className="flex h-full flex-col">
      {hosting && tab.chatId && mayConnect && (
        <HostingSetupChat
          key={hosting.id}
          hosting={hosting}
          chatId={tab.chatId}
          isShown={isShown}
          onOpenDetails={() => navigate('hosting-connection', hosting.id, 'manual')}
        />
      )}
      <Failure
        text={draft.error}
        retry={draft.retry}
        retryText={ownedCopy('Retry')}
        className="m-4"
      />
      <div className="min-h-0 flex-1">
        <ChatPanel
          orgId={orgId}
          chat={startingChat}
          tabId={tab.id}
          reportChatId={tab.chatId}
          site={data.sites.find(({ id }) => id === siteId)}
          websiteGrant={data.website_grants.find(({ site_id }) => site_id === siteId)}
          initialDraft={draft.text}
          messageTarget={messageTarget}
          isHidden={!isShown}
          onCreate={async (title, life) => {
            const { id } = await ask(chatRequests.create, { org: orgId, body: { title, siteId } });
            if (life.aborted) await ask(chatRequests.remove, { org: orgId, chat: id });
            life.throwIfAborted();
            return {
              id,
              title,
              site_id: siteId,
              user_id: '',
              created_at: new Date().toISOString(),
            };
          }}
          onCreated={(chat) => onCreated(tab, chat)}
          onBusy={(running) => onBusy(tab.id, running)}
          onCancelReady={(cancel) => onController(tab.id, cancel)}
        />
      </div>
      {tab.chatId && !hostingId && <TaskChatControl orgId={orgId} chatId={tab.chatId} />}
    </div>
  );
}

/** What the composer of a Get started conversation holds at first. */
function useFirstDraft(orgId: string, chatId: string | undefined, version: string | undefined) {
  const [text, setText] = useState('');
  const [error, setError] = useState('');
  const [attempt, setAttempt] = useState(0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each attempt reads anew
  useEffect(() => {
    if (!chatId || !version) return;
    let isWanted = true;
    ask(chatRequests.firstDraft, { org: orgId, chat: chatId }).then(
      (answer) => {
        if (!isWanted) return;
        setText(answer.draft);
        setError('');
      },
      (failure: Error) => isWanted && setError(failure.message),
    );
    return () => {
      isWanted = false;
    };
  }, [orgId, chatId, version, attempt]);
  return { text, error, retry: () => setAttempt((count) => count + 1) };
}
