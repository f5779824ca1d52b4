import { useEffectEvent, useRef, useState } from 'react';
import type { SiteCloneRequest, SiteCloneView } from '../../shared/bridge/index.ts';
import { useT } from '../language/index.ts';
import { thisComputer } from '../this-computer/index.ts';
import { useAi, useLoad, useOperation, useWorkspace } from '../window/index.ts';

const WORKING = 1500;
/** Nothing happens before the person does something. */
const SETTLED = 5000;

const settledStates: readonly SiteCloneView['state'][] = [
  'blocked',
  'stopped',
  'failed',
  'attention',
];
export const isSettled = ({ state }: SiteCloneView) => settledStates.includes(state);

interface Callbacks {
  /** Told nothing until it is known. */
  onReady: (isReady: boolean | undefined) => void;
  /** The clone has a conversation that the window may not know yet. */
  onConversation: () => void;
}

/** The clone of a website as the app on this computer knows it, and what a person does about it. */
export function useClone(siteId: string, callbacks: Callbacks) {
  const t = useT();
  const { orgId } = useWorkspace();
  const { selection } = useAi();
  const { isBusy, failure, operate } = useOperation();
  const [view, setView] = useState<SiteCloneView>();
  const [unread, setUnread] = useState('');
  const [round, setRound] = useState(0);
  const announced = useRef<string>(undefined);
  const bridge = window.trellane;
  const unreadable = t('common.stateTheCloneStatusCouldNotBeReadItWillBeCheckedAgain');

  function ask(action: SiteCloneRequest['action'], more?: { fresh: true }) {
    if (!bridge) throw new Error(t('onboarding.OnboardingCopyOpenTheCurrentDesktopAppTo'));
    return bridge.siteClone({ orgId, siteId, action, ...(more ?? (selection && { selection })) });
  }
  const read = useEffectEvent(async () => {
    const found = await ask('status');
    // Whoever goes on from here must be able to rely on it.
    return found.ready ? ask('status', { fresh: true }) : found;
  });
  const announce = useEffectEvent((isReady: boolean | undefined, chatId: string | null) => {
    callbacks.onReady(isReady);
    if (!chatId || chatId === announced.current) return;
    announced.current = chatId;
    callbacks.onConversation();
  });

  useLoad(async (isWanted) => {
    // Nobody waits for what can't be here.
    if (!thisComputer().keepsCopies) return announce(true, null);
    // Whoever has just started the clone knows that it is not there yet.
    announce(round ? false : undefined, null);
    while (isWanted()) {
      let pause = SETTLED;
      try {
        const found = await read();
        if (!isWanted()) return;
        setView(found);
        setUnread('');
        announce(found.ready, found.chatId);
        if (found.ready) return;
        if (!isSettled(found)) pause = WORKING;
      } catch (reason) {
        if (!isWanted()) return;
        setUnread((reason instanceof Error && reason.message) || unreadable);
        // The reason may last, and stands in the copy's own step.
        announce(false, null);
      }
      await new Promise((resolve) => setTimeout(resolve, pause));
    }
  }, `${orgId} ${siteId} ${round}`);

  /** What was known of it before no longer counts. */
  const begin = (action: SiteCloneRequest['action']) =>
    operate(async () => {
      setView(await ask(action));
      setRound(round + 1);
    }, unreadable);

  return {
    view,
    isBusy,
    failure: failure || unread,
    /** Starts the clone, or goes on with it. */
    goOn: () => begin(view?.operationId ? 'resume' : 'start'),
    /** Everything that has arrived stays. */
    stop: () => operate(async () => setView(await ask('stop')), unreadable),
    changeFolder: () => begin('choose-folder'),
  };
}
