import { useContext, useEffect, useEffectEvent, useRef, useState } from 'react';
import { stagingRoute } from '../../shared/cloud/index.ts';
import type { SetupSuggestion } from '../../shared/setup-suggestion.ts';
import { useAccountConnections } from '../github/index.tsx';
import { addsWebsitesByAddress, isHostingConnected } from '../hostings/index.tsx';
import { useT } from '../language/index.ts';
import {
  acceptedSuggestion,
  openHostingSetupChat,
  SetupChats,
  useSetupChats,
} from '../setup-chats/index.ts';
import {
  type AppActionDetail,
  appActionEvent,
  SetupPanelContext,
  setupAccountsEvent,
  useAi,
  useOperation,
  usePerson,
  useSelectedWebsite,
  useSetupVisit,
  useWindowEvent,
  useWindowStore,
  useWorkInside,
  useWorkspace,
  WorkContext,
} from '../window/index.ts';
import { AccountsStep } from './accounts-step.tsx';
import { Frame } from './frame.tsx';
import { HostingStep } from './hosting-step.tsx';
import { useSession, withWebsite } from './session.ts';
import { hiddenSteps, isAccountStep, type Progress, type ShownStep } from './steps.ts';
import { useMovedChats } from './use-moved-chats.ts';
import { WebsiteStep } from './website-step.tsx';
import { type WebsiteProgress, WebsiteSteps } from './website-steps.tsx';

/** Takes one website from the person's accounts to the first conversation about it. */
export function SetupWizard() {
  const t = useT();
  const person = usePerson();
  const { orgId, data } = useWorkspace();
  const store = useWindowStore();
  const ai = useAi();
  const { startsNew, isResumed, finishLater } = useSetupVisit();
  const { selectedSiteId, openWebsiteChat } = useSelectedWebsite();
  const { connection, failed: hasFailed, retry } = useAccountConnections();
  const { session, problem, update } = useSession(
    startsNew,
    isResumed ? undefined : selectedSiteId,
  );
  const { isBusy, failure, operate } = useOperation();
  const [isFinished, setFinished] = useState(false);
  /** The person wants to see how their hosting is connected, though it is. */
  const [isReviewingHosting, setReviewingHosting] = useState(false);
  const stepWork = useWorkInside();
  /** Of the copy on this computer; a new one makes it prove itself again. */
  const [copyReading, setCopyReading] = useState(0);
  const [told, setTold] = useState<WebsiteProgress>();
  /** Why it is not known how far the website has come. */
  const [unread, setUnread] = useState('');
  const [suggestions, setSuggestions] = useState<readonly SetupSuggestion[]>([]);
  const panel = useContext(SetupPanelContext);

  const { step } = session;
  const hosting = data.hosting.find(({ id }) => id === session.hostingId);
  const site = data.sites.find(
    ({ id, hosting_id }) => id === session.siteId && hosting_id === hosting?.id,
  );
  /** Where nothing lists the websites, the newest one is what the hosting was connected for. */
  const connectedWithHosting =
    hosting && addsWebsitesByAddress(hosting)
      ? data.sites.findLast(({ hosting_id }) => hosting_id === hosting.id)
      : undefined;
  const scope = { hostingId: session.hostingId, siteId: site?.id ?? '' };
  const setupChats = useSetupChats(scope, step);
  const isHostingReady = hosting !== undefined && isHostingConnected(hosting);
  const isWebsiteReady = isHostingReady && site?.status === 'verified';
  useMovedChats(setupChats, scope, { hosting, isHostingReady, isWebsiteReady });

  const website = told?.siteId === site?.id ? told : undefined;
  const route = website?.route;
  // Until the route is known, nobody is led away from its own step.
  const hidden = hiddenSteps(route ? route.mode : step === 'staging' ? 'staging' : undefined);
  const passesStaging = !hidden.includes('staging');
  const hasGitHub = connection?.connected ?? false;
  const hasRepository = hasGitHub && (website?.hasRepository ?? false);
  const isRouteChosen = hasRepository && (route?.selected ?? false);
  const progress: Progress = {
    ai: ai.providers.some(({ connected, models }) => connected && models.length > 0),
    github: hasGitHub,
    hosting: isHostingReady,
    website: isWebsiteReady,
    workflow: passesStaging ? isRouteChosen : hasRepository && (website?.isRouteReady ?? false),
    staging: isRouteChosen && (website?.isStagingReady ?? false),
    copy: website?.isCopied ?? false,
    study: website?.isStudied ?? false,
  };
  const isPastWebsite = !isAccountStep(step) && step !== 'hosting' && step !== 'website';
  const isChecking =
    !ai.isKnown ||
    (!connection && !(hasFailed && isAccountStep(step))) ||
    (isPastWebsite && isWebsiteReady && website === undefined);

  const chooseHosting = (hostingId: string, addsHosting = false) => {
    setTold(undefined);
    update({ hostingId, siteId: '', step: 'hosting', addsHosting });
  };
  const chooseWebsite = (siteId: string) => {
    setTold(undefined);
    // One that the workspace has already may be known by another hosting.
    update({ ...withWebsite({ ...session, siteId }, data, siteId), step: 'website' });
  };
  function visit(place: ShownStep) {
    setReviewingHosting(false);
    if (place === 'study' && !hidden.includes('copy')) return void operate(visitStudy);
    setFinished(place === 'ready');
    if (place === 'website' && !site && connectedWithHosting)
      return chooseWebsite(connectedWithHosting.id);
    if (place !== 'ready') update({ step: place });
  }
  /** What was proven once may have changed since: nobody studies a website on the word of an old look. */
  async function visitStudy() {
    if (!site || !window.trellane) return;
    const asked = { orgId, siteId: site.id, action: 'status', fresh: true } as const;
    const copy = await window.trellane.siteClone(asked).catch(() => undefined);
    if (!copy?.ready) {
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

  // Whoever has just chosen a route over a staging website goes on there.
  const goesOverStaging = route && stagingRoute(route.mode) && route.selected;
  const before = useRef(goesOverStaging);
  useEffect(() => {
    if (before.current === false && goesOverStaging && step === 'workflow')
      update({ step: 'staging' });
    before.current = goesOverStaging;
  }, [goesOverStaging, step, update]);

  // The copy leads on by itself, but holds nobody who comes back from there.
  const provenAt = progress.copy ? step : undefined;
  const hasGoneOn = useRef<string>(undefined);
  useEffect(() => {
    if (provenAt !== 'copy' && provenAt !== 'study') return;
    if (provenAt === 'copy' && hasGoneOn.current !== site?.id) update({ step: 'study' });
    hasGoneOn.current = site?.id;
  }, [provenAt, site?.id, update]);

  const needsHelp =
    panel && step === 'hosting' && hosting && !isHostingReady ? hosting.id : undefined;
  const helpedHosting = useRef<string>(undefined);
  const openHelp = useEffectEvent(async () => {
    if (!hosting || helpedHosting.current === hosting.id) return;
    helpedHosting.current = hosting.id;
    const asked = { userId: person.id, orgId, hosting, chats: data.chats };
    const chatId = await openHostingSetupChat(asked).catch(() => undefined);
    if (!chatId) {
      helpedHosting.current = undefined;
      return;
    }
    await store.refresh();
    setupChats.stepChats.report('hosting', chatId);
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: what has failed is tried again with the next news
  useEffect(() => {
    if (needsHelp) openHelp();
  }, [needsHelp, data]);

  useWindowEvent(setupAccountsEvent, () => {
    if (!isBusy && !stepWork.isBusy) visit('ai');
  });
  useWindowEvent(appActionEvent, (action: AppActionDetail) => {
    if (action.kind !== 'setup-suggestion') return;
    if (action.actorId !== person.id || action.orgId !== orgId) return;
    const accepted = acceptedSuggestion(setupChats.listed, scope, action.chatId, action.suggestion);
    if (accepted)
      setSuggestions((known) => [
        accepted,
        ...known.filter((suggestion) => suggestion.step !== accepted.step),
      ]);
  });
  const proposed = suggestions.filter((suggestion) =>
    suggestion.step === 'workflow'
      ? suggestion.siteId === site?.id
      : suggestion.hostingId === hosting?.id,
  );
  const ofHosting = proposed.find((suggestion) => suggestion.step === 'hosting');
  const ofWebsite = proposed.find((suggestion) => suggestion.step === 'website');
  const ofWorkflow = proposed.find((suggestion) => suggestion.step === 'workflow');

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
