/**
 * The words of one reply. An AI tool says them in several messages, with its work between: all of them stay, in the
 * order in which they began.
 */
export function replyText() {
  const messages = new Map<string, string>();
  return {
    add(id: string, piece: string) {
      messages.set(id, (messages.get(id) ?? '') + piece);
    },
    /** A whole message stands for all its pieces. */
    set(id: string, message: string) {
      messages.set(id, message);
    },
    whole() {
      let text = '';
      // A long reply comes in thousands of pieces, and joining a list would copy all of it for each.
      for (const message of messages.values())
        text = text && message ? `${text}\n\n${message}` : text || message;
      return text;
    },
  };
}
