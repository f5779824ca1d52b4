/*
 * Binds setup conversations to the website they led to. Each render works out which are due, and
 * an effect sends them off when that list changes. Those that succeed are marked in the saved
 * chats, and then the store is refreshed.
 */
import { useEffect, useEffectEvent, useRef } from 'react';
import { chatRequests, type Hosting } from '../../shared/cloud/index.ts';
import { ask } from '../cloud/index.ts';
import { isExploring } from '../hostings/index.tsx';
import { setupChatsToMove, type useSetupChats, withSetupChatSite } from '../setup-chats/index.ts';
import { useWindowStore, useWorkspace } from '../window/index.ts';

interface Reached {
  hosting: Hosting | undefined;
  isHostingReady: boolean;
  isWebsiteReady: boolean;
}

/** Gives the conversations that have led to a website to that website, once they have done their work. */
export function useMovedChats(
  { saved, setSaved }: ReturnType<typeof useSetupChats>,
  scope: { hostingId: string; siteId: string },
  { hosting, isHostingReady, isWebsiteReady }: Reached,
) {
  const { orgId, data } = useWorkspace();
  const store = useWindowStore();
  /** Each is tried once in a visit. */
  const tried = useRef(new Set<string>());
  const isFree = (chatId: string) =>
    data.chats.some(({ id, site_id }) => id === chatId && !site_id);
  // Without a hosting this is false, so conversations of other steps than 'hosting' wait.
  const isIdle = hosting !== undefined && !isExploring(hosting);
  const due = isWebsiteReady
    ? setupChatsToMove(
        saved,
        scope,
        ({ chatId, step }) => isFree(chatId) && (step === 'hosting' ? isHostingReady : isIdle),
      ).map(({ chatId }) => chatId)
    : [];

  const move = useEffectEvent(async (chatIds: readonly string[]) => {
    const { siteId } = scope;
    const moved = await Promise.all(
      chatIds.map(async (chat) => {
        if (tried.current.has(chat)) return;
        // Marked before the request, so neither a second run nor a failure asks again while the
        // component stays mounted.
        tried.current.add(chat);
        const body = { siteId };
        return ask(chatRequests.bindSite, { org: orgId, chat, body }).then(
          () => chat,
          () => undefined,
        );
      }),
    );
    const done = moved.filter((chat) => chat !== undefined);
    if (!done.length) return;
    // Builds on the latest chats, so changes made during the requests are kept.
    setSaved((latest) =>
      done.reduce((chats, chat) => withSetupChatSite(chats, chat, siteId), latest),
    );
    await store.refresh();
  });
  // The array is new at each render. Joined to a string it compares by value, and the effect runs
  // only when the ids change.
  const named = due.join(' ');
  useEffect(() => {
    if (named) move(named.split(' '));
  }, [named]);
}
