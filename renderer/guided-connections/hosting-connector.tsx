/*
 * Offers the button that starts a hosting's guided connection, and below it shows the run's
 * details, errors and the websites found. The run comes from `useHostingRun`, and the saved
 * connection in the workspace data fills in for the website list when the run has none. A submit
 * either starts the run with the selected AI or, for providers connected in a conversation, hands
 * over to the parent. Failures from here and from `RunDetails` end in the same error state.
 */
import { type FormEvent, useState } from 'react';
import {
  type HostingFamily,
  type HostingProvider,
  providerOf,
} from '../../shared/hosting-providers.ts';
import type { LabelKey } from '../../shared/texts/index.ts';
import { Button, Failure } from '../kit/index.ts';
import { t, useT } from '../language/index.ts';
import { useAi, useWorkspace } from '../window/index.ts';
import { RunDetails } from './run-details.tsx';
import { connectionActive, useHostingRun } from './runs.tsx';

type HostingConnectorProps = {
  hostingId: string;
  provider: HostingProvider;
  busy: boolean;
  /** It stands in the hosting's conversation, which says the rest. */
  inChat?: boolean;
  /** Opens the conversation whose agent connects the hosting. */
  onConnectChat?: () => void;
};

/** Starts the guided connection of a hosting, and shows how it goes and what it needs of the person. */
export function HostingConnector(props: HostingConnectorProps) {
  const { hostingId, provider, busy, inChat = false, onConnectChat } = props;
  useT();
  const isLedByChat = providerOf(provider).connects === 'conversation';
  const { selection, isAwaited } = useAi();
  const { state, start } = useHostingRun(hostingId);
  // An error is kept with the id of the run it belongs to, so it need not be cleared when another
  // run begins.
  const [error, setError] = useState({ runId: '', message: '' });
  const { data } = useWorkspace();
  // A hosting that is not in the workspace data gives an undefined `connection` here, not an
  // exception.
  const { connection } = data.hosting.find(({ id }) => id === hostingId) ?? {};
  // `??` passes over null and undefined only, so an empty list from the run still wins over the
  // saved inventory.
  const websites = state?.websites ?? connection?.sitegroundInventory?.websites ?? [];
  const isActive = connectionActive(state);
  const runId = state?.runId ?? '';
  // Before the first run both ids are '', so an early error shows. Once a run 'r1' exists, '' no
  // longer equals 'r1' and that error is hidden. Stopping a run hides its error too.
  const isShown = error.runId === runId && state?.status !== 'stopped';
  const fail = (message: string) => setError({ runId, message });

  function submit(event: FormEvent) {
    event.preventDefault();
    // Stops a submit that arrives although the button should be disabled or the form gone, and
    // guarantees that `selection` is set for `start`.
    if (!window.trellane || !selection || isActive || busy) return;
    fail('');
    // A provider led by chat is never started from here, because its agent connects it in the
    // conversation that `onConnectChat` opens.
    if (!isLedByChat) start({ selection });
    else if (onConnectChat) onConnectChat();
    else fail('Open the hosting connection chat to continue.');
  }

  // In the conversation the heading and the found websites are left out. A run for a single
  // website gets no details here, though its state still counts for `isActive` and so hides the
  // form.
  return (
    <section className="flex flex-col items-start gap-4">
      {!inChat && <Heading provider={provider} />}
      {!isActive && (
        <form onSubmit={submit}>
          <Button type="submit" disabled={busy || !selection || !window.trellane}>
            {t(
              websites.length
                ? 'websites.HostingConnectorSetUpOrReconnectServer'
                : isLedByChat
                  ? 'websites.HostingConnectorConnect'
                  : 'websites.HostingConnectorConnectUsingAI',
            )}
          </Button>
        </form>
      )}
      {!window.trellane && (
        <p className="text-muted">{t('websites.HostingConnectorOpenTheUpdatedDesktopAppTo')}</p>
      )}
      {!selection && !isAwaited && (
        <p className="text-muted">{t('websites.HostingConnectorConnectAndSelectYourAIIn')}</p>
      )}
      <Failure text={isShown ? error.message : ''} />
      {state && state.purpose !== 'website' && (
        <RunDetails state={state} provider={provider} websites={websites.length} onError={fail} />
      )}
      {!inChat && !isActive && websites.length > 0 && <FoundWebsites websites={websites} />}
    </section>
  );
}

/**
 * Partial on purpose of the type: a family without an entry gets the general title with the
 * provider's name.
 */
const TITLES: Partial<Record<HostingFamily, LabelKey>> = {
  godaddy: 'websites.HostingConnectorConnectGoDaddy',
  siteground: 'websites.HostingConnectorConnectYourSiteGroundAccount',
};

function Heading({ provider }: { provider: HostingProvider }) {
  const { name, family, connects } = providerOf(provider);
  const title = TITLES[family];
  return (
    <header>
      <h2 className="text-strong">
        {title ? t(title) : t('connections.providerConnection', { provider: name })}
      </h2>
      <p className="text-muted">
        {t(
          connects === 'conversation'
            ? 'websites.HostingConnectorSignInAndChooseYourWebsite'
            : 'websites.HostingConnectorSignInAndChooseYourServer',
        )}
      </p>
    </header>
  );
}

/**
 * Host names serve as React keys, so each should appear once in `websites`.
 */
const FoundWebsites = ({ websites }: { websites: readonly string[] }) => (
  <section
    aria-label={t('websites.HostingConnectorDiscoveredHostingWebsites')}
    className="flex flex-col gap-2"
  >
    <h3 className="text-strong">
      {t('websites.HostingConnectorAvailableWebsites')}
      {websites.length})
    </h3>
    <p className="text-muted">
      {t(
        window.trellane
          ? 'websites.siteGroundFound'
          : 'websites.HostingConnectorFoundInYourSiteGroundAccountCheck',
      )}
    </p>
    <ul>
      {websites.map((host) => (
        <li key={host}>{host}</li>
      ))}
    </ul>
  </section>
);
