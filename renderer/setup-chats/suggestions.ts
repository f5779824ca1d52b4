import { type SetupSuggestion, setupSuggestion } from '../../shared/setup-suggestion.ts';
import type { SetupChat } from './setup-chats.ts';

/** What an agent proposes, if it spoke in the conversation of that very step and means what is being set up. */
export function acceptedSuggestion(
  listed: readonly SetupChat[],
  scope: { hostingId: string; siteId: string },
  chatId: string,
  value: unknown,
): SetupSuggestion | undefined {
  const { data } = setupSuggestion.safeParse(value);
  if (!data || !listed.some((chat) => chat.chatId === chatId && chat.step === data.step)) return;
  const [wanted, current] =
    data.step === 'workflow' ? [data.siteId, scope.siteId] : [data.hostingId, scope.hostingId];
  return current && wanted === current ? data : undefined;
}
