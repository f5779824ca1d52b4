/*
 * Keeps the setup conversations of a person in a workspace, in state and in localStorage, and
 * derives from them which are listed and which one is selected. Steps add theirs through report,
 * and the list changes the selection through show and fold. A pick holds only for the step on
 * which it was made.
 */
import { useCallback, useContext, useEffect, useMemo, useState } from 'react';
import { SetupPanelContext, usePerson, useWorkspace } from '../window/index.ts';
import {
  readSetupChats,
  type SetupChat,
  setupChatsFor,
  setupChatsKey,
  withSetupChat,
} from './setup-chats.ts';
import type { SetupChatStep } from './step-chats.ts';

interface Scope {
  hostingId: string;
  siteId: string;
}

/** The conversations of a website's setup, as this window remembers them. */
export function useSetupChats({ hostingId, siteId }: Scope, step: string) {
  const { id: userId } = usePerson();
  const { orgId, data } = useWorkspace();
  const { reveal, fold: foldPanel } = useContext(SetupPanelContext) ?? {};
  const key = setupChatsKey(userId, orgId);
  const [saved, setSaved] = useState(() => readSetupChats(localStorage.getItem(key)));
  /** Counts for the step on which it was chosen. */
  const [picked, setPicked] = useState<{ chatId: string; step: string; isFolded?: boolean }>();
  useEffect(() => {
    try {
      localStorage.setItem(key, JSON.stringify(saved));
    } catch {
      // A full storage costs no more than the list of the next visit.
    }
  }, [key, saved]);

  // Conversations that the workspace doesn't have are left out of the list but stay in what is
  // saved.
  const listed = setupChatsFor(saved, { hostingId, siteId }, (chatId) =>
    data.chats.some(({ id }) => id === chatId),
  );
  const isListed = (chatId: string) => listed.some((chat) => chat.chatId === chatId);
  // First the pick made on this step, then the step's own conversation, then the last one listed.
  // On 'copy', with only 'hosting' and 'website' listed, that is the one of 'website'.
  const selected =
    picked?.step === step && isListed(picked.chatId)
      ? picked.chatId
      : (listed.find((chat) => chat.step === step) ?? listed.at(-1))?.chatId;

  const show = useCallback(
    (chatId: string, isAskedFor = true) => {
      setPicked({ chatId, step });
      reveal?.(isAskedFor);
    },
    [step, reveal],
  );
  const fold = (chatId: string) => {
    // A panel that can fold does so itself; the flag in the pick serves only where it can't.
    if (foldPanel) foldPanel();
    else setPicked({ chatId, step, isFolded: true });
  };
  const report = useCallback(
    (ofStep: SetupChatStep, chatId: string) => {
      if (!hostingId) return;
      const chat: SetupChat = { step: ofStep, chatId, hostingId, siteId };
      // Works on the latest list, so several steps that report in the same pass don't overwrite
      // each other.
      setSaved((latest) => withSetupChat(latest, chat));
      // Saving changes this callback, which makes the steps report again. That second report ends
      // here, so it doesn't take the selection back from the person.
      if (saved.some((known) => known.chatId === chatId)) return;
      setPicked({ chatId, step });
      reveal?.(false);
    },
    [hostingId, siteId, step, saved, reveal],
  );
  return {
    saved,
    setSaved,
    listed,
    selected,
    isFolded: !foldPanel && picked?.step === step && picked.isFolded === true,
    show,
    fold,
    stepChats: useMemo(() => ({ report, show }), [report, show]),
  };
}
