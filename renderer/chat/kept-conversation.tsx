import { useEffect, useEffectEvent, useLayoutEffect, useState } from 'react';
import type { Chat } from '../../shared/cloud/index.ts';
import { Conversation } from './conversation.ts';
import { ConversationView } from './conversation-view.tsx';
import type { ChatPanelProps } from './index.tsx';
import { useKeptConversations } from './kept-conversations.tsx';
import type { ThreadMessage } from './thread/messages.ts';

type KeptConversationProps = ChatPanelProps & { history: readonly ThreadMessage[] };

/** Shows a conversation that goes on when nobody looks, and is found again as it stands then. */
export function KeptConversation({ history, ...props }: KeptConversationProps) {
  const { orgId, chat, tabId, providers, selection } = props;
  const conversations = useKeptConversations(orgId);
  const [conversation] = useState(() => {
    const name = chat?.id ?? tabId;
    const known = conversations.find(name);
    known?.show(history);
    const shown = known ?? new Conversation(orgId, chat, tabId, history);
    conversations.keep(name, shown);
    return shown;
  });

  const isEnabled =
    Boolean(window.trellane) &&
    providers.some(
      ({ id, connected, models }) =>
        id === selection?.provider &&
        connected &&
        models.some((model) => model.id === selection.model),
    );
  const createChat = async (title: string): Promise<Chat> => {
    const created = await props.onCreate(title);
    conversations.keep(created.id, conversation);
    return created;
  };
  useLayoutEffect(() => {
    conversation.surroundings = { isEnabled, selection, createChat };
  });

  const { onBusy, onCancelReady } = props;
  const report = useEffectEvent((isBusy: boolean) => onBusy(isBusy));
  const handOver = useEffectEvent((cancel?: () => void) => onCancelReady(cancel));
  useEffect(() => {
    const { thread } = conversation;
    let known = false;
    const tell = () => {
      const { isRunning, queue } = thread.getState();
      const isBusy = isRunning || queue.length > 0;
      if (isBusy !== known) report(isBusy);
      known = isBusy;
    };
    tell();
    handOver(() => thread.cancel());
    const unsubscribe = thread.subscribe(tell);
    return () => {
      unsubscribe();
      if (known) report(false);
      handOver();
    };
  }, [conversation]);

  return <ConversationView {...props} conversation={conversation} isEnabled={isEnabled} />;
}
