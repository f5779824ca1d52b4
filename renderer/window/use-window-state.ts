import { useState, useSyncExternalStore } from 'react';
import type { Chat } from '../../shared/cloud/index.ts';
import { useWindowStore } from './contexts.tsx';
import type { WindowState } from './window-store.ts';

/** A single value of the window's state; the component is drawn again only when it changes. */
export function useWindowState<Value>(choose: (state: WindowState) => Value): Value {
  const { subscribe, getState } = useWindowStore();
  return useSyncExternalStore(subscribe, () => choose(getState()));
}

/**
 * Changes to the list of conversations, for a screen that starts afresh with every person and workspace.
 * What comes late, when the window shows something else, does nothing.
 */
export function useChatList() {
  const store = useWindowStore();
  const [{ scopeKey }] = useState(() => ({ scopeKey: store.scopeKey }));
  const isShown = () => store.scopeKey === scopeKey;
  return {
    include: (orgId: string, chat: Chat) => isShown() && store.includeChat(orgId, chat),
    rename: (orgId: string, chatId: string, title: string) =>
      isShown() && store.renameChat(orgId, chatId, title),
  };
}
