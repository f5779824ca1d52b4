import { createContext } from 'react';

/** What a message's own buttons need of the conversation around them. */
export const ConversationActions = createContext<{
  canSend: boolean;
  isRunning: boolean;
  /** Sends a text as the person's next message. */
  send: (text: string) => void;
}>({ canSend: false, isRunning: false, send: () => {} });
