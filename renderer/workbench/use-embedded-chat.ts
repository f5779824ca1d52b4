import { useCallback, useEffect, useEffectEvent, useRef, useState } from 'react';
import type { Chat, WorkspaceSnapshot } from '../../shared/cloud/index.ts';
import type { AttachOnboardingChat } from '../window/index.ts';
import { embedsChat, GENERAL, tabsOf, type WorkbenchLayout } from './layout/index.ts';
import type { EmbeddedChat } from './panes/index.ts';

/** The conversation that a setup page shows inside its own layout; its tab is opened for it. */
export function useEmbeddedChat(
  data: WorkspaceSnapshot,
  hydrated: boolean,
  current: () => WorkbenchLayout,
  openChat: (chat: Chat) => void,
) {
  const [embedded, setEmbedded] = useState<EmbeddedChat>();

  const attach: AttachOnboardingChat = useCallback((chatId, target) => {
    setEmbedded({ chatId, target });
    return () => setEmbedded((latest) => (latest?.target === target ? undefined : latest));
  }, []);

  const chat = data.chats.find(({ id }) => id === embedded?.chatId);
  const isListed = chat && (!chat.site_id || data.sites.some(({ id }) => id === chat.site_id));

  const openTab = useEffectEvent((isNew: boolean) => {
    if (!chat) return;
    const view = current().views[chat.site_id ?? GENERAL];
    const isOpen = view && tabsOf(view).some((tab) => embedsChat(tab, chat.id));
    if (isNew || !isOpen) openChat(chat);
  });
  const chatId = hydrated && isListed ? chat.id : undefined;
  const opened = useRef<string>(undefined);
  // A closed tab comes back with the next snapshot.
  // biome-ignore lint/correctness/useExhaustiveDependencies: the snapshot says when
  useEffect(() => {
    if (chatId) openTab(chatId !== opened.current);
    opened.current = chatId;
  }, [chatId, data]);

  return { embeddedChat: isListed ? embedded : undefined, attach };
}
