/*
 * Runs the whole setup: it works out which step is shown, how far things have come and what the
 * person may visit. The session holds the chosen hosting, website and step; the live records are
 * looked up in the workspace data at each render. WebsiteSteps reports its progress back through
 * told, which feeds progressOf and the check for whether enough is known. Moves between steps go
 * through visit, chooseHosting, chooseWebsite or visitStudy, which write to the session.
 */
import { useState } from 'react';
import { canWrite } from '../chat/index.tsx';
import { useAccountConnections } from '../github/index.tsx';
import { addsWebsitesByAddress, isHostingConnected } from '../hostings/index.tsx';
import { useT } from '../language/index.ts';
import { SetupChats, useSetupChats } from '../setup-chats/index.ts';
import { thisComputer } from '../this-computer/index.ts';
import {
  setupAccountsEvent,
  useAi,
  useOperation,
  useSelectedWebsite,
  useSetupVisit,
  useWindowEvent,
  useWorkInside,
  useWorkspace,
  WorkContext,
} from '../window/index.ts';
import { AccountsStep } from './accounts-step.tsx';
import { Frame } from './frame.tsx';
import { HostingStep } from './hosting-step.tsx';
import { progressOf, type WebsiteProgress } from './progress.ts';
import { useSession, withWebsite } from './session.ts';
import { isAccountStep, type ShownStep } from './steps.ts';
import { useGoingOn } from './use-going-on.ts';
import { useHostingHelp } from './use-hosting-help.ts';
import { useMovedChats } from './use-moved-chats.ts';
import { useSuggestions } from './use-suggestions.ts';
import { WebsiteStep } from './website-step.tsx';
import { WebsiteSteps } from './website-steps.tsx';

/** Takes one website from the person's accounts to the first conversation about it. */
export function SetupWizard() {
  const t = useT();
  const { orgId, data } = useWorkspace();
  const ai = useAi();
  const { startsNew, isResumed, finishLater } = useSetupVisit();
  const { selectedSiteId, openWebsiteChat } = useSelectedWebsite();
  const { connection, failed: hasFailed, retry } = useAccountConnections();
  // A resumed visit passes no selected website, so the selection in the window plays no part in
  // it.
  const { session, problem, update } = useSession(
    startsNew,
    isResumed ? undefined : selectedSiteId,
  );
  const { isBusy, failure, operate } = useOperation();
  // The ready page is no step of the session: this flag lays it over the step, which stays as it
  // was.
  const [isFinished, setFinished] = useState(false);
  /** The person wants to see how their hosting is connected, though it is. */
  const [isReviewingHosting, setReviewingHosting] = useState(false);
  // The steps below get begin through WorkContext, and its isBusy locks the frame and the choices
  // while their work goes on.
  const stepWork = useWorkInside();
  /** Of the copy on this computer; a new one makes it prove itself again. */
  const [copyReading, setCopyReading] = useState(0);
  // Last report from WebsiteSteps. It may belong to a website chosen earlier, so it is read
  // through website below, which compares the ids.
  const [told, setTold] = useState<WebsiteProgress>();
  /** Why it is not known how far the website has come. */
  const [unread, setUnread] = useState('');

  // A computer that runs no AI itself needs no provider here and counts as connected.
  const isAiConnected = !thisComputer().runsAi || ai.providers.some(canWrite);
  const hasGitHub = connection?.connected ?? false;
  // Both readings must be in before an account counts as lacking. While connection is still null
  // this is false, so nobody is sent to the accounts merely because the answer is late.
  const lacksAccount = ai.isKnown && connection !== null && !(isAiConnected && hasGitHub);
  // Whoever has lost an account on the way connects it again, and is back where they were.
  const step = lacksAccount && !isAccountStep(session.step) ? 'ai' : session.step;
  const hosting = data.hosting.find(({ id }) => id === session.hostingId);
  // The hosting must match as well: a website id left in the session counts for nothing under
  // another hosting.
  const site = data.sites.find(
    ({ id, hosting_id }) => id === session.siteId && hosting_id === hosting?.id,
  );
  /** Where nothing lists the websites, the newest one is what the hosting was connected for. */
  const connectedWithHosting =
    hosting && addsWebsitesByAddress(hosting)
      ? data.sites.findLast(({ hosting_id }) => hosting_id === hosting.id)
      : undefined;
  // Built from the website that was found, not from the session's id, so a stale id becomes an
  // empty string.
  const scope = { hostingId: session.hostingId, siteId: site?.id ?? '' };
  const setupChats = useSetupChats(scope, step);
  const isHostingReady = hosting !== undefined && isHostingConnected(hosting);
  const isWebsiteReady = isHostingReady && site?.status === 'verified';
  useMovedChats(setupChats, scope, { hosting, isHostingReady, isWebsiteReady });

  // Without this comparison, a late report about the previous website would count as the progress
  // of the present one.
  const website = told?.siteId === site?.id ? told : undefined;
  const { progress, hidden } = progressOf({
    step,
    isAiConnected,
    hasGitHub,
    isHostingReady,
    isWebsiteReady,
    website,
  });
  useGoingOn(step, website, update);
  useHostingHelp(
    step === 'hosting' && !isHostingReady ? hosting : undefined,
    setupChats.stepChats.report,
  );
  const { ofHosting, ofWebsite, ofWorkflow } = useSuggestions(setupChats.listed, scope);
  const isPastWebsite = !isAccountStep(step) && step !== 'hosting' && step !== 'website';
  // Three things can be pending: the AI, the GitHub connection and the website's own report. If
  // the connection's first reading failed, the account steps are shown all the same, while step
  // 'website' goes on waiting. The report is awaited only past the website step, and only for a
  // verified website, as WebsiteSteps is not rendered for others.
  const isChecking =
    !ai.isKnown ||
    (!connection && !(hasFailed && isAccountStep(step))) ||
    (isPastWebsite && isWebsiteReady && website === undefined);

  // The website is cleared along with the hosting, since it belongs to the one before. An empty
  // hostingId means that none is chosen.
  const chooseHosting = (hostingId: string, addsHosting = false) => {
    setTold(undefined);
    update({ hostingId, siteId: '', step: 'hosting', addsHosting });
  };
  const chooseWebsite = (siteId: string) => {
    setTold(undefined);
    // One that the workspace has already may be known by another hosting.
    update({ ...withWebsite({ ...session, siteId }, data, siteId), step: 'website' });
  };
  // Entry point for the frame's navigation. Only 'ready' leaves the session's step alone; 'study'
  // takes the way through visitStudy unless the copy step is hidden.
  function visit(place: ShownStep) {
    setReviewingHosting(false);
    if (place === 'study' && !hidden.includes('copy')) return void operate(visitStudy);
    setFinished(place === 'ready');
    // Preselects the website that came with the hosting. chooseWebsite sets the step itself, so
    // the update below must not follow.
    if (place === 'website' && !site && connectedWithHosting)
      return chooseWebsite(connectedWithHosting.id);
    if (place !== 'ready') update({ step: place });
  }
  /** What was proven once may have changed since: nobody studies a website on the word of an old look. */
  async function visitStudy() {
    if (!site || !window.trellane) return;
    const asked = { orgId, siteId: site.id, action: 'status', fresh: true } as const;
    // A failed call is treated like a missing answer: copy is undefined and the second message is
    // shown. An answer that is not ready gives the first one.
    const copy = await window.trellane.siteClone(asked).catch(() => undefined);
    if (!copy?.ready) {
      // The new number is CopyStep's key, so that step mounts anew, and an earlier proof no longer
      // counts because it carries the old number. The error thrown next ends up in operate's
      // failure, and the session stays at its step.
      setCopyReading(copyReading + 1);
      throw new Error(
        t(
          copy
            ? 'onboarding.WebsiteOnboardingTheWebsiteCloneAndItsBackup'
            : 'onboarding.WebsiteOnboardingTheWebsiteCloneNeedsToBe',
        ),
      );
    }
    setFinished(false);
    update({ step: 'study' });
  }

  // Ignored while an operation or a step's work is going on, so that the event cannot pull the
  // person away from it.
  useWindowEvent(setupAccountsEvent, () => {
    if (!isBusy && !stepWork.isBusy) visit('ai');
  });

  return (
    <SetupChats chats={setupChats}>
      <Frame
        asked={isFinished ? 'ready' : step}
        progress={progress}
        hidden={hidden}
        isBusy={isBusy || stepWork.isBusy}
        isChecking={isChecking}
        error={
          problem ||
          failure ||
          (isChecking ? unread : '') ||
          (hasFailed && !connection ? t('onboarding.connectionCheckFailed') : '')
        }
        onRetry={hasFailed && !connection ? retry : undefined}
        onVisit={visit}
        onFinish={() => operate(async () => site && openWebsiteChat(site.id))}
        onFinishLater={finishLater}
        onAddWebsite={() => {
          // Otherwise the ready page would still cover the hosting step that chooseHosting opens.
          setFinished(false);
          chooseHosting('');
        }}
      >
        {isAccountStep(step) && <AccountsStep />}
        <WorkContext value={stepWork.begin}>
          {step === 'hosting' && (
            <HostingStep
              hosting={hosting}
              isReady={isHostingReady}
              isAdding={session.addsHosting}
              isReviewing={isReviewingHosting}
              isBusy={stepWork.isBusy}
              suggestedServer={ofHosting?.server}
              onAdd={() => chooseHosting('', true)}
              onChoose={chooseHosting}
            />
          )}
          {step === 'website' && hosting && (
            <WebsiteStep
              hosting={hosting}
              site={site}
              isReady={isWebsiteReady}
              isBusy={stepWork.isBusy}
              suggested={ofWebsite?.website}
              onWebsite={chooseWebsite}
              onReviewHosting={() => {
                // Must come first: visit sets the review flag to false, and the last of the two
                // updates wins.
                visit('hosting');
                setReviewingHosting(true);
              }}
            />
          )}
          {site && isWebsiteReady && (
            <WebsiteSteps
              key={site.id}
              site={site}
              step={step}
              hasGitHub={hasGitHub}
              copyReading={copyReading}
              suggestion={ofWorkflow}
              onProgress={setTold}
              onProblem={setUnread}
            />
          )}
        </WorkContext>
      </Frame>
    </SetupChats>
  );
}
