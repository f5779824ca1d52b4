import type { Chat } from '../../shared/cloud/index.ts';

/** Lets the workbench list a conversation that was just made, and show it. */
export const openChat = (orgId: string, chat: Chat) =>
  window.dispatchEvent(
    new CustomEvent('trellane:open-task-chat', {
      detail: { orgId, chat: { ...chat, created_at: new Date().toISOString() } },
    }),
  );
