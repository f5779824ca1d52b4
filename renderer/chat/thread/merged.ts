import { type AssistantMessage, savedIdOf, type ThreadMessage } from './messages.ts';

/**
 * The messages on screen with what was written elsewhere, in the order of the saved ones. Those that are shown keep what
 * only this window knows of them, and those that are not saved keep their place.
 */
export function mergedMessages(
  shown: readonly ThreadMessage[],
  saved: readonly ThreadMessage[],
): readonly ThreadMessage[] {
  const known = new Map(shown.map((message) => [savedIdOf(message), message]));
  const merged = saved.map((message) => {
    const here = known.get(message.id);
    return here?.role === 'assistant' && here.keptMessageId
      ? arrived(here, message)
      : (here ?? message);
  });
  const ids = new Set(saved.map(({ id }) => id));
  for (const [place, message] of shown.entries()) {
    if (ids.has(savedIdOf(message))) continue;
    const before = shown[place - 1];
    const behind = merged.findIndex((other) => before && savedIdOf(other) === savedIdOf(before));
    merged.splice(behind + 1, 0, message);
  }
  const isSame =
    merged.length === shown.length && merged.every((one, place) => one === shown[place]);
  return isSame ? shown : merged;
}

/** A reply that was kept on this computer has come to the cloud. */
const arrived = (
  { keptMessageId, warning: _, ...message }: AssistantMessage,
  { savedImages }: ThreadMessage,
): AssistantMessage => ({
  ...message,
  savedImages,
  ...(keptMessageId && { savedMessageId: keptMessageId }),
});
