/*
 * Collects setup suggestions from the window's app action events and hands out at most one for
 * each of the three steps. An event passes the check of person and workspace, then
 * acceptedSuggestion, and takes the place of the one known for its step. What is returned is
 * filtered anew at each render by the present hosting and website.
 */
import { useState } from 'react';
import type { SetupSuggestion } from '../../shared/setup-suggestion.ts';
import { acceptedSuggestion, type useSetupChats } from '../setup-chats/index.ts';
import {
  type AppActionDetail,
  appActionEvent,
  usePerson,
  useWindowEvent,
  useWorkspace,
} from '../window/index.ts';

type Listed = ReturnType<typeof useSetupChats>['listed'];

/** What the agents of the setup's conversations propose for the present hosting and website, the newest for each step. */
export function useSuggestions(listed: Listed, scope: { hostingId: string; siteId: string }) {
  const person = usePerson();
  const { orgId } = useWorkspace();
  const [suggestions, setSuggestions] = useState<readonly SetupSuggestion[]>([]);
  useWindowEvent(appActionEvent, (action: AppActionDetail) => {
    if (action.kind !== 'setup-suggestion') return;
    // The event reaches the whole window, so one meant for another person or workspace is dropped
    // here.
    if (action.actorId !== person.id || action.orgId !== orgId) return;
    const accepted = acceptedSuggestion(listed, scope, action.chatId, action.suggestion);
    if (accepted)
      setSuggestions((known) => [
        accepted,
        ...known.filter((suggestion) => suggestion.step !== accepted.step),
      ]);
  });
  // Filtered on reading and not on storing: after a switch to another website its workflow
  // suggestion is hidden, and it shows again on the way back unless a newer one for that step has
  // replaced it.
  const proposed = suggestions.filter((suggestion) =>
    suggestion.step === 'workflow'
      ? suggestion.siteId === scope.siteId
      : suggestion.hostingId === scope.hostingId,
  );
  return {
    ofHosting: proposed.find((suggestion) => suggestion.step === 'hosting'),
    ofWebsite: proposed.find((suggestion) => suggestion.step === 'website'),
    ofWorkflow: proposed.find((suggestion) => suggestion.step === 'workflow'),
  };
}
