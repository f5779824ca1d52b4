import { useSyncExternalStore } from 'react';
import type { Chat } from '../../shared/cloud/index.ts';
import { useWindowStore } from './contexts.tsx';
import type { WindowState } from './window-store.ts';

/** A single value of the window's state; the component is drawn again only when it changes. */
export function useWindowState<Value>(choose: (state: WindowState) => Value): Value {
  const { subscribe, getState } = useWindowStore();
  return useSyncExternalStore(subscribe, () => choose(getState()));
}

/**
 * Changes to the list of conversations, for the person and workspace that are on screen now. What comes late,
 * when the window shows something else, does nothing.
 */
export function useChatList() {
  const store = useWindowStore();
  const { scopeKey } = store;
  const isShown = () => store.scopeKey === scopeKey;
  return {
    include: (orgId: string, chat: Chat) => isShown() && store.includeChat(orgId, chat),
    rename: (orgId: string, chatId: string, title: string) =>
      isShown() && store.renameChat(orgId, chatId, title),
  };
}
