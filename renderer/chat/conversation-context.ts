import { createContext } from 'react';

/** Replies about an Action may hold proposals for it, which its page shows. */
export const TaskDiscussion = createContext(false);

/** What a message's own buttons need of the conversation around them. */
export const ConversationActions = createContext<{
  canSend: boolean;
  isRunning: boolean;
  /** Sends a text as the person's next message. */
  send: (text: string) => void;
}>({ canSend: false, isRunning: false, send: () => {} });
