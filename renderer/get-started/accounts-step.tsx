/*
 * Lets a person connect an AI and their GitHub account. The GitHub part opens an authorization
 * page in another tab and then looks for the connection at intervals, since that tab can't report
 * back. The looking ends when the connection appears, when the time is up or when the component
 * goes away.
 */
import { Check } from 'lucide-react';
import { useEffect, useEffectEvent, useState } from 'react';
import { accountRequests } from '../../shared/cloud/index.ts';
import { AiConnections } from '../chat/index.tsx';
import { ask } from '../cloud/index.ts';
import { useAccountConnections } from '../github/index.tsx';
import { BusyText, Button, Failure, Loading } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { useAi, useOperation } from '../window/index.ts';

const LOOK_EVERY = 2000;
/**
 * Ten minutes, or 600,000 ms: with a look every 2,000 ms that is about 300 looks before it gives
 * up.
 */
const WAIT_FOR = 10 * 60_000;

/** The person's own accounts: an AI that works for them, and GitHub for their websites' code. */
export function AccountsStep() {
  const { providers, refreshProvider } = useAi();
  return (
    <>
      <AiConnections embedded providers={providers} refresh={refreshProvider} />
      <GitHubAccount />
    </>
  );
}

/** Connects the person's GitHub account. */
export function GitHubAccount() {
  const t = useT();
  const { connection, failed: hasFailed, retry } = useAccountConnections();
  const { isBusy, failure, operate } = useOperation();
  /** The person is on GitHub's page, from which they may come back connected. */
  const [isAway, setAway] = useState(false);
  const isConnected = connection?.connected ?? false;
  // An effect event calls the newest retry without being a dependency, so a new function on a
  // render doesn't restart the ten minutes.
  const look = useEffectEvent(retry);
  useEffect(() => {
    // Once connected, the effect runs again: its cleanup stops both timers and this line starts no
    // new ones.
    if (!isAway || isConnected) return;
    const looking = setInterval(() => look(), LOOK_EVERY);
    const end = setTimeout(() => setAway(false), WAIT_FOR);
    return () => {
      clearInterval(looking);
      clearTimeout(end);
    };
  }, [isAway, isConnected]);

  const connect = () =>
    operate(async () => {
      const { url } = await ask(accountRequests.connectGitHub, {});
      // Comes after the address has arrived, so a failed request starts no looking.
      setAway(true);
      window.open(url, '_blank', 'noopener,noreferrer');
    });

  // The page around it tells of a failure, and offers to try again.
  if (!connection && hasFailed) return null;
  // Reached only while the first answer is outstanding; a connection already known stays on show
  // even if a later look fails.
  if (!connection)
    return <Loading>{t('onboarding.OnboardingGitHubLoadingGitHubConnection')}</Loading>;
  return (
    <div className="flex flex-col items-start gap-3">
      {isConnected ? (
        <p className="flex items-center gap-2">
          <Check className="size-4 text-ok" />
          <span>
            {t('onboarding.OnboardingGitHubConnectedToGitHub')}
            {connection.login &&
              t('common.OnboardingGitHubAsTemplate47', { value1: connection.login })}
          </span>
        </p>
      ) : (
        <Button disabled={isBusy} onClick={connect}>
          <BusyText
            busy={isBusy}
            idle={t('onboarding.OnboardingGitHubConnectGitHub')}
            working={t('onboarding.OnboardingGitHubOpeningGitHub')}
          />
        </Button>
      )}
      <Failure text={failure} />
    </div>
  );
}
