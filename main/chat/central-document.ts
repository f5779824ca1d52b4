import { hashOf } from '../../shared/hash.ts';

/**
 * Whether the AI tool of a conversation knows its website's central document as it stands. What that tool has written there
 * itself is no news to it; what anybody else has written is.
 */
export function createCentralDocuments() {
  const known = new Map<string, { as: string; left: string }>();
  return {
    /** Stays the same from one reply of the conversation to the next, as long as there is no news. */
    versionFor(chatId: string, text: string): string {
      const version = hashOf(text);
      const before = known.get(chatId);
      const as = before?.left === version ? before.as : version;
      known.set(chatId, { as, left: version });
      return as;
    },

    /** As the reply has left it. */
    left(chatId: string, text: string) {
      const before = known.get(chatId);
      if (before) known.set(chatId, { ...before, left: hashOf(text) });
    },
  };
}
export type CentralDocuments = ReturnType<typeof createCentralDocuments>;
