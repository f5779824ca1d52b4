import { createContext, type ReactNode, useContext, useEffect } from 'react';
import type { Conversation } from './conversation.ts';
import { forgetAllUnsentWords } from './unsent-words.ts';

/** Conversations by scope, workspace and chat; a new one is found under its own name as well. */
const kept = new Map<string, Conversation>();
const users = new Map<string, number>();

const Scope = createContext('standalone');

/**
 * Bounds how long conversations go on without being seen: all of them end with the last scope of the
 * same identity.
 */
export function BackgroundChatScope({
  identity,
  children,
}: {
  identity: string;
  children: ReactNode;
}) {
  useEffect(() => {
    users.set(identity, (users.get(identity) ?? 0) + 1);
    return () => {
      users.set(identity, (users.get(identity) ?? 0) - 1);
      // One that comes back in the same moment finds its conversations again.
      queueMicrotask(() => {
        if (users.get(identity)) return;
        users.delete(identity);
        endConversations(identity);
      });
    };
  }, [identity]);
  return <Scope value={identity}>{children}</Scope>;
}

/** The conversation of that name in this scope; made when there is none. */
export function useKeptConversations(orgId: string) {
  const prefix = `${useContext(Scope)}:${orgId}:`;
  return {
    find: (name: string) => kept.get(prefix + name),
    keep(name: string, conversation: Conversation) {
      kept.set(prefix + name, conversation);
    },
  };
}

function endConversations(identity: string) {
  const ending = new Set<Conversation>();
  for (const [key, conversation] of kept)
    if (key.startsWith(`${identity}:`)) {
      kept.delete(key);
      ending.add(conversation);
    }
  for (const conversation of ending) conversation.end();
  forgetAllUnsentWords();
}
