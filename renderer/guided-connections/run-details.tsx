/*
 * Shows one run from the `state` it is given: its request for a choice, its wait for the browser,
 * its steps and its latest message. It keeps no state of its own, so stopping or choosing sends a
 * request and the outcome comes back as a new `state`. `Choices` takes the sending of a choice
 * from `useHostingRun`, and failures there go up through `onError`.
 */
import { Check } from 'lucide-react';
import type { HostingConnectorState } from '../../shared/bridge/index.ts';
import { asksForExtension } from '../../shared/extension-release.ts';
import { type HostingProvider, providerOf } from '../../shared/hosting-providers.ts';
import { AddExtension, Alert, AlertDescription, AlertTitle, Button } from '../kit/index.ts';
import { errorText, ownedCopy, useT } from '../language/index.ts';
import { BrowserConnection } from './browser-connection.tsx';
import { runProgress } from './run-steps.ts';
import { connectionActive, useHostingRun } from './runs.tsx';
import { ConnectionStepList } from './step-list.tsx';

type RunDetailsProps = {
  state: HostingConnectorState;
  provider: HostingProvider;
  /** How many the account was found to hold. */
  websites: number;
  /**
   * Receives sentences already translated. An empty one clears the last, as `BrowserConnection`
   * does before each attempt.
   */
  onError: (sentence: string) => void;
};

/** One guided connection: what it asks of the person, its steps, and its latest word. */
export function RunDetails({ state, provider, websites, onError }: RunDetailsProps) {
  const t = useT();
  const { name } = providerOf(provider);
  const { runId, browserWaiting, message } = state;
  const isActive = connectionActive(state);
  // The connected note needs `browserWaiting` to be exactly false; undefined says nothing about
  // the browser. While an active run waits for it, the run's message is left out, because
  // `BrowserConnection` explains the wait. A failed message goes through `errorText`, any other
  // through `ownedCopy`.
  return (
    <section
      aria-label={t('connections.providerProgress', { provider: name })}
      className="flex w-full flex-col items-start gap-3"
    >
      <p className="text-strong">{t('connections.providerConnection', { provider: name })}</p>
      {isActive && browserWaiting === false && (
        <p role="status" className="flex items-center gap-2 text-muted">
          <Check className="size-4 text-ok" />
          {t('websites.HostingConnectorBrowserBridgeConnected')}
        </p>
      )}
      {isActive && <Choices state={state} provider={provider} onError={onError} />}
      {browserWaiting && <BrowserConnection state={state} onError={onError} />}
      <ConnectionStepList steps={runProgress(state, provider, websites)} />
      {/* In view also where the steps are scrolled, unless there is a choice to look through. */}
      <div
        className={`flex w-full flex-wrap items-center justify-between gap-2 py-3 ${state.choices?.length ? '' : 'sticky -bottom-4 bg-bg'}`}
      >
        {!(isActive && browserWaiting) && (
          <p role="status" aria-live="polite">
            {state.status === 'failed' ? errorText(message) : ownedCopy(message)}
          </p>
        )}
        {state.status === 'failed' && asksForExtension(message) && <AddExtension size="sm" />}
        {isActive && (
          <Button
            variant="outline"
            onClick={() =>
              // What comes of it is told by the run itself.
              window.trellane?.hostingConnector({ action: 'stop', runId }).catch(() => {})
            }
          >
            {t('websites.HostingConnectorStopConnection')}
          </Button>
        )}
      </div>
    </section>
  );
}

/** Nothing goes on before it is read, and it may stand below what the window shows. */
const fromItsHead = (place: HTMLElement | null) => place?.scrollIntoView({ block: 'start' });

/**
 * Shown only for an active run, so choices left in the state of a finished one cannot be picked.
 */
function Choices({ state, provider, onError }: Omit<RunDetailsProps, 'websites'>) {
  const t = useT();
  const { hostingId, choices = [], choiceLabels } = state;
  // `hasChosen` disables all the buttons together, so a second choice cannot follow while the
  // first one stands.
  const { hasChosen, choose } = useHostingRun(hostingId);
  // Has to stay below the hooks, since the list may be empty on one render and filled on the next.
  if (!choices.length) return null;

  // The ref is a function defined outside the component, so React calls it when the alert appears
  // and, with null, when it goes. Written inline it would be new on each render and would scroll
  // the person back every time. A 'connect' choice takes the run's own message as title; other
  // choices ask for a server or a website, depending on the provider. Buttons show the label if
  // there is one, but `choose` gets the raw choice.
  return (
    <Alert
      ref={fromItsHead}
      className="scroll-mt-4"
      aria-label={t('websites.HostingConnectorConnectionWaitingForYourChoice')}
    >
      <AlertTitle className="whitespace-normal">
        {choices.includes('connect')
          ? ownedCopy(state.message)
          : t(
              providerOf(provider).listsWebsites === 'browser'
                ? 'websites.HostingConnectorChooseAServerToContinue'
                : 'websites.HostingConnectorChooseAWebsiteToContinue',
            )}
      </AlertTitle>
      <AlertDescription className="flex flex-col items-start gap-2">
        {t('websites.HostingConnectorSetupIsPausedUntilYouChoose')}
        {choices.map((choice) => (
          <Button
            key={choice}
            variant="outline"
            disabled={hasChosen}
            onClick={() =>
              choose(choice).catch(() =>
                onError(t('websites.HostingConnectorTheWebsiteCouldNotBeSelected')),
              )
            }
          >
            {ownedCopy(choiceLabels?.[choice] ?? choice)}
          </Button>
        ))}
      </AlertDescription>
    </Alert>
  );
}
