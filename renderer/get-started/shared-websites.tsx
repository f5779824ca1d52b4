/*
 * Picks one of four screens: no websites, everything connected, still checking, or accounts to
 * connect. The first that fits wins, so the order of the tests in content() matters. Under each
 * stands the button that calls finishLater.
 */
import { canWrite } from '../chat/index.tsx';
import { useAccountConnections } from '../github/index.tsx';
import { Button, Failure, Loading, PageTop } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { thisComputer } from '../this-computer/index.ts';
import { useAi, useSetupVisit, useWorkspace } from '../window/index.ts';
import { AccountsStep } from './accounts-step.tsx';

/** For people who set up no website here: their own accounts, and then the websites that they have. */
export function SharedWebsites() {
  const t = useT();
  const { data } = useWorkspace();
  const { finishLater } = useSetupVisit();
  const { providers, isKnown } = useAi();
  const { connection, failed: hasFailed, retry } = useAccountConnections();
  const count = data.sites.length;
  const hasAi = providers.some(canWrite);
  // A computer that runs no AI needs neither account and counts as connected at once. Elsewhere
  // both are needed, and a connection that is not loaded yet counts as missing.
  const isConnected = !thisComputer().runsAi || (hasAi && connection?.connected);

  function content() {
    if (!count)
      return (
        <PageTop
          title={t('onboarding.WebsiteOnboardingSetUpAWebsite')}
          text={t('onboarding.WebsiteOnboardingAWorkspaceOwnerAdministratorOrEditor')}
        />
      );
    if (isConnected)
      return (
        <PageTop
          title={t('onboarding.websitesReady')}
          text={t('onboarding.websitesReadyText', { count })}
        />
      );
    // A failed check ends the wait for the connection, so that the screen below can offer a retry
    // instead of loading forever.
    if (!isKnown || (!connection && !hasFailed))
      return <Loading>{t('onboarding.checkingConnections')}</Loading>;
    // The title's text names one account at a time: GitHub is asked for only once an AI is there.
    return (
      <>
        <PageTop
          title={t('onboarding.connectAccounts')}
          text={t(hasAi ? 'onboarding.githubRequired' : 'onboarding.aiRequired')}
        />
        <div className="flex flex-col gap-4 self-stretch">
          <AccountsStep />
        </div>
        <Failure text={!connection && t('onboarding.connectionCheckFailed')} retry={retry} />
      </>
    );
  }

  return (
    <div className="mx-auto flex max-w-180 flex-col items-start gap-4 p-6">
      {content()}
      <Button onClick={finishLater}>{t('onboarding.WebsiteOnboardingBackToWorkspace')}</Button>
    </div>
  );
}
