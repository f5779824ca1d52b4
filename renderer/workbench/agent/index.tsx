/*
 * Turns app action events into moves of the window. The event handler deals with a refresh or an
 * exploration start at once; any other wish it puts into session storage as text and then raises a
 * counter. That counter, a change of workspace or the end of a reply wakes an effect, which reads
 * the text back and hands it to follow. Three refs remember which wish is under way, which text
 * belongs to this mount and which was passed on to another workspace, so that a late answer can
 * tell whether it still counts.
 */
import { useEffect, useRef, useState } from 'react';
import { openHostingDiscovery } from '../../chat/index.tsx';
import { t } from '../../language/index.ts';
import {
  type AppActionDetail,
  appActionEvent,
  untilNothingIsWritten,
  useNavigation,
  usePerson,
  useWindowEvent,
  useWindowState,
  useWindowStore,
  useWorkspace,
} from '../../window/index.ts';
import { activeIn } from '../layout/index.ts';
import { useWorkbench, useWorkbenchState } from '../use-workbench.ts';
import {
  type AgentDestination,
  forgetDestination,
  isId,
  keepDestination,
  pendingDestination,
  readDestination,
} from './destination.ts';

export { forgetDestination } from './destination.ts';

/**
 * Does what agents ask of the window. It leads the person elsewhere only once no reply is running, and not when
 * they have gone elsewhere themselves.
 */
export function AgentActions() {
  const workbench = useWorkbench();
  const layout = useWorkbenchState((state) => state.layout);
  const isChatPage = useNavigation().route.page === 'chat';
  /** The conversation that the person looks at. */
  const shownChatId = isChatPage ? activeIn(layout).tab?.chatId : undefined;
  const { id: userId } = usePerson();
  const { orgId, ready } = useWorkspace();
  const store = useWindowStore();
  const busy = useWindowState((state) => state.busy);
  const [wishes, setWishes] = useState(0);
  /** The nonce of the destination on whose way the window is. */
  const underWay = useRef('');
  const own = useRef<string>(undefined);
  const handedOver = useRef<string>(undefined);
  const isMounted = useRef(false);

  useWindowEvent(appActionEvent, (action: AppActionDetail | null) => {
    if (!action || action.actorId !== userId || !isId(action.orgId)) return;
    // An action without a source workspace counts as coming from the one on screen. Where it
    // leads, orgId, may still be another.
    if ((action.sourceOrgId ?? orgId) !== orgId) return;
    switch (action.kind) {
      case 'refresh':
        if (action.orgId === orgId) store.refreshForAgent(orgId).catch(() => {});
        return;
      case 'exploration-start':
        if (!isId(action.runId) || !isId(action.chatId)) return;
        openHostingDiscovery(action.orgId, action, true).then(
          () => raise({ ...action, kind: 'chat-open', chat: { id: action.chatId } }),
          () => {},
        );
        return;
    }
    // An agent steers the screen only while the person looks at its conversation.
    if (action.sourceChatId && action.sourceChatId !== shownChatId) return;
    const chatId = action.kind === 'chat-open' ? action.chat?.id : undefined;
    // Only the three kinds of the destination schema are stored; for others this is undefined.
    // Each wish gets a nonce of its own, so asking twice for one place makes two wishes.
    const kept = keepDestination(userId, { ...action, chatId });
    if (!kept) return;
    own.current = kept;
    // Writing to the storage draws nothing anew; the count is what makes the effect below look.
    setWishes((count) => count + 1);
  });

  async function follow(destination: AgentDestination, isCurrent: () => boolean) {
    const { data } = await store.refreshForAgent(destination.orgId);
    await untilNothingIsWritten(isCurrent);
    if (!isCurrent()) return;
    if (destination.orgId !== orgId) {
      // Set before the switch, so that the clean-up on unmount leaves the text in the storage.
      handedOver.current = own.current;
      store.selectWorkspace(destination.orgId);
      return;
    }
    const hasSite = (siteId: string) => data.sites.some(({ id }) => id === siteId);
    switch (destination.kind) {
      case 'chat-open': {
        const chat = data.chats.find(({ id }) => id === destination.chatId);
        if (!chat || (chat.site_id && !hasSite(chat.site_id))) throw new Error('Gone');
        // Forgotten before the move: an effect that runs again because of it finds no wish, and
        // the finally below does not try again.
        forgetDestination(userId);
        store.includeChat(orgId, chat);
        return workbench.tabs.chooseChat(chat);
      }
      case 'website-settings':
        if (!hasSite(destination.siteId)) throw new Error('Gone');
        forgetDestination(userId);
        workbench.selectWebsite(destination.siteId);
        return workbench.around.goTo('website-settings', destination.section);
      case 'navigate':
        forgetDestination(userId);
        return workbench.around.goTo(destination.page);
    }
  }

  // biome-ignore lint/correctness/useExhaustiveDependencies: each wish is looked at anew
  useEffect(() => {
    const text = pendingDestination(userId);
    if (!ready || busy || !text) return;
    const destination = readDestination(text);
    if (!destination) return forgetDestination(userId);
    if (destination.nonce === underWay.current) return;
    underWay.current = destination.nonce;
    own.current = text;
    const isPending = () => isMounted.current && pendingDestination(userId) === text;
    // A reply that begins on the way makes this false while isPending stays true. Such a wish is
    // not given up but tried again.
    const isCurrent = () => isPending() && !store.getState().busy;
    follow(destination, isCurrent)
      .catch(() => {
        if (!isCurrent()) return;
        forgetDestination(userId);
        workbench.say(t('common.WorkbenchTheDestinationCouldNotBeRefreshed'));
      })
      .finally(() => {
        // Another reply came between. It may have ended already, and the way goes on after it.
        if (!isPending() || handedOver.current === text) return;
        // Both are needed. If busy went on and off during the wait, the effect has already run and
        // turned back at the nonce; only a cleared nonce and a new count start it again.
        underWay.current = '';
        setWishes((count) => count + 1);
      });
  }, [orgId, ready, busy, wishes]);

  useEffect(() => {
    isMounted.current = true;
    return () => {
      isMounted.current = false;
      const isOwn = own.current && pendingDestination(userId) === own.current;
      // A newer text from elsewhere differs at least in its nonce and is left alone.
      if (isOwn && handedOver.current !== own.current) forgetDestination(userId);
    };
  }, [userId]);

  return null;
}

const raise = (detail: object) => window.dispatchEvent(new CustomEvent(appActionEvent, { detail }));
