/*
 * Begins, follows and cancels a search for websites that runs in a chat with the person's AI. What
 * is shown comes from hosting.connection.customDiscovery in the workspace and not from state kept
 * here: explore and cancel ask the cloud and then refresh the store, and a timer refreshes it
 * while a search goes on. Both actions tell the screen around them through onBusy that they are at
 * work. A queued search whose chat can be shown here is handed on for launch by an effect.
 */
import { LoaderCircle } from 'lucide-react';
import { useContext, useEffect, useEffectEvent } from 'react';
import { explorationRequests, type Hosting } from '../../shared/cloud/index.ts';
import { openHostingDiscovery, queueDiscoveryLaunch } from '../chat/index.tsx';
import { ask } from '../cloud/index.ts';
import { Button, Failure, formatDateTime, WithAi } from '../kit/index.ts';
import { errorText, t, useT } from '../language/index.ts';
import { OnboardingConversation } from '../setup-chats/index.ts';
import {
  OnboardingChatContext,
  useOperation,
  useWindowStore,
  useWorkspace,
} from '../window/index.ts';
import { isCustomServerHosting, isExploring, isServerReady } from './kinds.ts';

/**
 * In milliseconds, as setInterval takes it.
 */
const READ_EVERY = 1500;

type CustomServerDiscoveryProps = {
  hosting: Hosting;
  /** The screen around it does something else. */
  isBusy: boolean;
  onBusy: (busy: boolean) => void;
};

/** Lets the person's AI find the websites of a server, and says how far that is. */
export const CustomServerDiscovery = (props: CustomServerDiscoveryProps) =>
  isCustomServerHosting(props.hosting) ? <Discovery {...props} /> : null;

/**
 * Apart from CustomServerDiscovery, so that the hooks, the timer among them, run only for a
 * hosting of the right kind.
 */
function Discovery({ hosting, isBusy, onBusy }: CustomServerDiscoveryProps) {
  const t = useT();
  const { orgId, data } = useWorkspace();
  const store = useWindowStore();
  // Whatever value the context has counts as inline. The conversation is then drawn below, in
  // place of the button that opens it.
  const isInline = useContext(OnboardingChatContext) !== undefined;
  const own = useOperation();
  const { current, lastSuccess } = hosting.connection.customDiscovery ?? {};
  const isActive = isExploring(hosting);
  const isReady = isServerReady(hosting);
  const place = { org: orgId, hosting: hosting.id };
  // A colleague's conversation is not listed here: to them it is said that it goes on.
  const chatId = isInline && isActive && data.chats.find(({ id }) => id === current?.chatId)?.id;
  /** Only the app has conversations. */
  const isElsewhere = isActive && !window.trellane;
  // Comes down to the chat's id or something falsy, so the effect below compares plain values. A
  // refresh that brings new objects with the same queued chat does not run it again.
  const queuedChat = current?.status === 'queued' && chatId;

  useEffect(() => {
    if (queuedChat) queueDiscoveryLaunch(orgId, queuedChat);
  }, [orgId, queuedChat]);
  // The refresh that brings the end of the search also makes isActive false, and that stops the
  // timer.
  useReading(isActive, () => store.refresh({ silent: true }));

  // Both checks see the isBusy of the render in which the button was pressed, so they agree. If
  // the screen was busy already, neither call is made and the flag of that other work is not
  // cleared; otherwise the finally releases the screen after a failure too.
  const operate = (work: () => Promise<unknown>) =>
    own.operate(async () => {
      if (!isBusy) onBusy(true);
      try {
        await work();
      } finally {
        if (!isBusy) onBusy(false);
      }
    }, t('common.CustomServerDiscoveryCouldNotCheckWebsiteDiscovery'));

  // The same button serves a search that is already active, so begin is asked then as well, with a
  // new requestId. The refresh comes before the opening, so that the workspace has been read again
  // by the time the conversation is opened.
  const explore = () =>
    operate(async () => {
      const body = { requestId: crypto.randomUUID(), byAgent: false };
      const begun = await ask(explorationRequests.begin, { ...place, body });
      if (!begun.ok) throw new Error(begun.error);
      await store.refresh();
      await openHostingDiscovery(orgId, begun, isInline);
    });

  const cancel = (discovery: string) =>
    operate(async () => {
      await ask(explorationRequests.cancel, { ...place, discovery });
      await store.refresh();
    });

  return (
    <div className="flex flex-col items-start gap-2">
      {current && <p role="status">{statusText(hosting)}</p>}
      {lastSuccess && (
        <p className="text-muted text-small">
          {t('common.CustomServerDiscoveryLastSuccessfulCheck')}{' '}
          {formatDateTime(lastSuccess.finishedAt)}
        </p>
      )}
      {!isReady && (
        <p className="text-muted">
          {t(
            hosting.connection.ssh
              ? 'common.CustomServerDiscoveryVerifySavedServerAccessInManage'
              : 'websites.HostingInventoryConnectThisHostingToDiscoverIts',
          )}
        </p>
      )}
      {isElsewhere && (
        <p className="text-muted">{t('websites.HostingConnectorOpenTheUpdatedDesktopAppTo')}</p>
      )}
      <Failure text={own.failure} />
      {chatId && <OnboardingConversation chatId={chatId} step="website" />}
      <div className="flex flex-wrap gap-2">
        {!chatId && !isElsewhere && (
          <WithAi>
            <Button
              variant="outline"
              size="sm"
              disabled={!isReady || isBusy || own.isBusy}
              onClick={explore}
            >
              {(isActive || own.isBusy) && <LoaderCircle className="animate-spin" />}
              {t(
                isActive
                  ? 'common.CustomServerDiscoveryOpenExplorationChat'
                  : 'common.CustomServerDiscoveryExploreWebsites',
              )}
            </Button>
          </WithAi>
        )}
        {isActive && current && (
          <Button
            variant="outline"
            size="sm"
            disabled={own.isBusy}
            onClick={() => cancel(current.id)}
          >
            {t('common.CustomServerDiscoveryCancelExploration')}
          </Button>
        )}
      </div>
    </div>
  );
}

/** Reads again and again while something goes on, one read at a time. */
function useReading(isWanted: boolean, read: () => Promise<void>) {
  // Lets the timer call the read of the latest render. The caller passes a new function each time,
  // and as a dependency it would restart the interval at every render.
  const begin = useEffectEvent(read);
  useEffect(() => {
    if (!isWanted) return;
    // Ticks that come during a read are skipped, not queued. With a tick every 1500 ms, a read
    // that begins at 1500 and takes 4000 ends at 5500: the ticks at 3000 and 4500 do nothing, and
    // the next read begins at 6000.
    let isReading = false;
    const timer = setInterval(async () => {
      if (isReading) return;
      isReading = true;
      await begin();
      isReading = false;
    }, READ_EVERY);
    // Ends the ticks only; a read that has begun still runs to its end.
    return () => clearInterval(timer);
  }, [isWanted]);
}

/**
 * A plain function and not a component, so it takes the imported t and not the hook. It is drawn
 * only where there is a current search.
 */
function statusText({ connection }: Hosting): string {
  const { current, lastSuccess } = connection.customDiscovery ?? {};
  switch (current?.status) {
    case 'queued':
      return t('common.CustomServerDiscoveryReadyToExploreInYourAI');
    case 'running':
      return t('common.CustomServerDiscoveryAIIsResearchingThisServer');
    case 'failed':
      return current.error
        ? errorText(current.error)
        : t('common.CustomServerDiscoveryWebsiteDiscoveryFailedYourSavedWebsites');
    case 'cancelled':
      return t('common.CustomServerDiscoveryWebsiteDiscoveryWasCancelledYourSaved');
    case 'partial':
      return t('common.CustomServerDiscoveryTheWebsiteListMayBeIncomplete');
    // Any other status ends up here. The last success decides the sentence: no success at all
    // counts the same as one with 0 websites.
    default:
      return t(
        lastSuccess?.websites.length
          ? 'common.CustomServerDiscoveryConfiguredWebsitesFound'
          : 'common.CustomServerDiscoveryNoWebsiteCandidatesWereSavedFrom',
      );
  }
}
