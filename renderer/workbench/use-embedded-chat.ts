import { useCallback, useEffect, useEffectEvent, useRef, useState } from 'react';
import { type AttachOnboardingChat, useStore, useWorkspace } from '../window/index.ts';
import { embedsChat, GENERAL, tabsOf } from './layout/index.ts';
import type { EmbeddedChat } from './panes/index.ts';
import type { WorkbenchStore } from './workbench-store.ts';

/** The conversation that a setup page shows inside its own layout; its tab is opened for it. */
export function useEmbeddedChat(workbench: WorkbenchStore) {
  const { data } = useWorkspace();
  const { hydrated } = useStore(workbench);
  const [embedded, setEmbedded] = useState<EmbeddedChat>();

  const attach: AttachOnboardingChat = useCallback((chatId, target) => {
    setEmbedded({ chatId, target });
    return () => setEmbedded((latest) => (latest?.target === target ? undefined : latest));
  }, []);

  const chat = data.chats.find(({ id }) => id === embedded?.chatId);
  const isListed = chat && (!chat.site_id || data.sites.some(({ id }) => id === chat.site_id));

  const openTab = useEffectEvent((isNew: boolean) => {
    if (!chat) return;
    const view = workbench.getState().layout.views[chat.site_id ?? GENERAL];
    const isOpen = view && tabsOf(view).some((tab) => embedsChat(tab, chat.id));
    if (isNew || !isOpen) workbench.tabs.openChat(chat);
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
