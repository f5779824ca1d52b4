/*
 * Takes a person through the steps of a handed-over website: AI, GitHub, copy, study and then
 * ready. The current step isn't stored but worked out on each render from the accounts, the
 * verified access and what the copy and study parts report through onReady. Those two parts stay
 * mounted while hidden, since their reports are what the step depends on. Access to the repository
 * is checked when GitHub becomes connected, when the window gets the focus and on request. Whoever
 * doesn't set up the website skips copy and study.
 */
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import {
  editsWorkspace,
  handOverRequests,
  type WorkspaceSnapshot,
} from '../../shared/cloud/index.ts';
import { AiConnections, canWrite } from '../chat/index.tsx';
import { ask, transientApiError } from '../cloud/index.ts';
import { stagingWebsite } from '../delivery/index.ts';
import { useAccountConnections } from '../github/index.tsx';
import { LeadsBeyond } from '../hostings/index.tsx';
import { BusyText, Button, Failure, Loading, PageTop, Section } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { SetupChats, useSetupChats } from '../setup-chats/index.ts';
import { WebsiteStudy } from '../study/index.ts';
import {
  offerFocus,
  useAi,
  useOperation,
  useSelectedWebsite,
  useWindowEvent,
  useWindowStore,
  useWorkspace,
} from '../window/index.ts';
import { GitHubAccount } from './accounts-step.tsx';
import { CopyStep } from './copy-step.tsx';
import { SetupProgress } from './setup-progress.tsx';
import { hiddenSteps, type Progress, type ShownStep } from './steps.ts';

export type HandoffSite = WorkspaceSnapshot['handoff_sites'][number];

/** Leads a person who takes over a prepared website through what they need themselves: their accounts and a copy. */
export function ClientRepoSetup({ site }: { site: HandoffSite }) {
  const t = useT();
  const { orgId, data } = useWorkspace();
  const store = useWindowStore();
  const ai = useAi();
  const { openWebsiteChat } = useSelectedWebsite();
  const { connection, failed: hasFailed, retry } = useAccountConnections();
  const { isBusy, failure, operate } = useOperation();
  const heading = useRef<HTMLHeadingElement>(null);
  // Starts from what the workspace says; after that only the checks in readAccess change it.
  const [isVerified, setVerified] = useState(site.state === 'verified');
  // Neither is known before it was looked at.
  const [isCopied, setCopied] = useState<boolean>();
  const [isStudied, setStudied] = useState<boolean>();

  const { siteId, connectionReady, repository } = site;
  const place = { org: orgId, site: siteId };
  const website = data.sites.find(({ id }) => id === siteId);
  const hosting = data.hosting.find(({ id }) => id === website?.hosting_id);
  // May be undefined, in which case the staging step is hidden and counts as done.
  const staging = stagingWebsite(data.sites, siteId, null);
  /** Others than editors, and whoever lacks the hosting, have nothing to copy or to study here. */
  const setsUp = editsWorkspace(data) && hosting !== undefined;
  const hasAi = ai.providers.some(canWrite);
  const hasGitHub = connection?.connected ?? false;
  // Stands for all that copying needs from the person: an AI that can write, GitHub, and access to
  // the repository.
  const mayWork = hasAi && hasGitHub && isVerified;
  // Hosting, website and workflow were prepared by others, so all three follow the one
  // connectionReady flag.
  const progress: Progress = {
    ai: hasAi,
    github: hasGitHub,
    hosting: connectionReady,
    website: connectionReady,
    workflow: connectionReady,
    staging: connectionReady && (!staging || staging.status === 'verified'),
    copy: isCopied ?? false,
    study: isStudied ?? false,
  };
  // The function is hoisted, but it reads the constants above, so this call has to stay below
  // them.
  const step = currentStep();
  // A failed GitHub lookup ends the waiting, so that its message and the retry can be shown. Copy
  // and study are waited for only where the person can work and sets up the website; for others
  // undefined is no reason to wait.
  const isChecking =
    !ai.isKnown ||
    (!connection && !hasFailed) ||
    (mayWork && setsUp && (isCopied === undefined || isStudied === undefined));
  // There is no chat step called 'ready', so the finished setup keeps the chats of the study.
  const setupChats = useSetupChats(
    { hostingId: website?.hosting_id ?? '', siteId },
    step === 'ready' ? 'study' : step,
  );

  // Used in two ways: verify wraps it in operate, which makes the buttons busy and shows a
  // failure, while the focus handler calls it bare and ignores what it throws.
  async function readAccess() {
    try {
      await ask(handOverRequests.verify, place);
      setVerified(true);
    } catch (reason) {
      // A service that is out of reach says nothing about the person's access.
      if (!transientApiError(reason)) setVerified(false);
      // Thrown on in both cases, so that a check the person asked for still ends in a visible
      // failure.
      throw reason;
    }
  }
  const verify = () => operate(readAccess);
  const request = () =>
    operate(async () => {
      // Whether the request button gives way to the waiting notice depends on site.state, which
      // comes from outside, so the workspace is read again after the request.
      await ask(handOverRequests.request, place);
      await store.refresh();
    });
  // verify is a new function on each render. As an effect event it stays out of the dependencies,
  // and the check below runs when hasGitHub changes and not on every render.
  const look = useEffectEvent(verify);
  useEffect(() => {
    // Runs even if the site came as verified, so access that has been lost since then is noticed.
    if (hasGitHub) look();
  }, [hasGitHub]);
  useWindowEvent('focus', () => {
    // The click that has led back here may be meant for one of its buttons: they stay as they are.
    if (hasGitHub) readAccess().catch(() => {});
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: each step is read from the heading on
  useEffect(() => offerFocus(heading.current), [step]);

  return (
    <SetupChats chats={setupChats}>
      <div className="mx-auto flex max-w-240 flex-col gap-5 p-6">
        <PageTop
          title={
            website
              ? t('onboarding.getStartedWebsite', { name: website.name })
              : t('onboarding.getStarted')
          }
          titleRef={heading}
        />
        {isChecking ? (
          <Loading>{t('onboarding.checkingConnections')}</Loading>
        ) : (
          <SetupProgress
            progress={progress}
            current={step}
            hidden={[
              ...hiddenSteps(staging && 'staging'),
              ...(setsUp ? [] : (['copy', 'study'] as const)),
            ]}
          />
        )}
        {hosting && <LeadsBeyond hosting={hosting} />}
        <div hidden={isChecking} className="flex flex-col gap-5">
          {step === 'ai' && (
            <AiConnections embedded providers={ai.providers} refresh={ai.refreshProvider} />
          )}
          {step === 'github' && (
            <>
              <GitHubAccount />
              {hasGitHub && repositoryAccess()}
            </>
          )}
          {mayWork && connectionReady && setsUp && (
            <Section hidden={step !== 'copy'} title={t('onboarding.downloadWebsite')}>
              <CopyStep
                siteId={siteId}
                onReady={setCopied}
                onConversation={() => void store.refresh().catch(() => {})}
              />
            </Section>
          )}
          {website && setsUp && (
            <Section hidden={step !== 'study'} title={t('onboarding.studyWebsite')}>
              <WebsiteStudy
                site={website}
                isSetup={mayWork && (isCopied ?? false)}
                onReady={setStudied}
              />
            </Section>
          )}
          {hasAi && hasGitHub && (
            <Button
              variant={step === 'ready' ? 'default' : 'outline'}
              className="self-start"
              disabled={isBusy}
              onClick={() => operate(() => openWebsiteChat(siteId))}
            >
              {t('onboarding.openChat')}
            </Button>
          )}
        </div>
        <Failure text={failure} />
        {hasFailed && !connection && (
          <Failure
            text={t('onboarding.connectionCheckFailed')}
            retry={retry}
            retryText={t('onboarding.retryConnections')}
          />
        )}
      </div>
    </SetupChats>
  );

  // The order is the order of the steps, and the first unmet need wins. With AI, GitHub and access
  // in place and nothing copied, the answer is 'copy'; once CopyStep reports true it becomes
  // 'study', and 'ready' after the study has reported too. Losing access later leads back to
  // 'github'.
  function currentStep(): ShownStep {
    if (!hasAi) return 'ai';
    // With an AI at hand, this means that either GitHub or the access to the repository is
    // missing; the step shows repositoryAccess only when GitHub is connected.
    if (!mayWork) return 'github';
    if (!setsUp) return 'ready';
    // An undefined report counts as not copied; isChecking keeps the step out of sight until it is
    // known.
    if (!isCopied) return 'copy';
    return isStudied ? 'ready' : 'study';
  }

  // Shown while access is unconfirmed. Checking again stays possible after a request, because the
  // grant is made elsewhere.
  function repositoryAccess() {
    return (
      <div className="flex flex-col items-start gap-3">
        <p className="break-all">{t('onboarding.repositoryName', { name: repository })}</p>
        <div className="flex flex-wrap items-center gap-2">
          <Button disabled={isBusy} onClick={verify}>
            <BusyText
              busy={isBusy}
              idle={t('onboarding.checkAgain')}
              working={t('onboarding.checkingAccess')}
            />
          </Button>
          {site.state !== 'requested' && (
            <Button variant="outline" disabled={isBusy} onClick={request}>
              {t('onboarding.requestAccess')}
            </Button>
          )}
        </div>
        {site.state === 'requested' && <p role="status">{t('onboarding.accessRequested')}</p>}
      </div>
    );
  }
}
