import { createContext } from 'react';

/** Replies about an Action may hold proposals for it, which its page shows. */
export const TaskDiscussion = createContext(false);

/** Shows a document of a website's context, or of the workspace's where it names none. */
export type OpenDocument = (siteId: string | null, path: string) => void;

/** What a message's own buttons need of the conversation around them. */
export const ConversationActions = createContext<{
  canSend: boolean;
  isRunning: boolean;
  /** Sends a text as the person's next message. */
  send: (text: string) => void;
  /** Absent where documents can't be shown beside the conversation. */
  openDocument?: OpenDocument | undefined;
}>({ canSend: false, isRunning: false, send: () => {} });
