/*
 * Renders the notice for a run that waits for the browser extension, with buttons that ask the
 * desktop bridge to open the set-up or the installed extension. The run's status picks the heading
 * and whether the buttons show, while `useExtension` supplies the problem to tell. Both buttons go
 * through `show`, which hands a failure to the parent by `onError` and remembers a success for the
 * waiting note.
 */
import { TriangleAlert } from 'lucide-react';
import { useState } from 'react';
import type { HostingConnectorState } from '../../shared/bridge/index.ts';
import { asksForExtension, storePage } from '../../shared/extension-release.ts';
import { useExtension } from '../browser-extension/index.ts';
import { AddExtension, BusyText, Button, Failure } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { useOperation } from '../window/index.ts';
import { connectionActive } from './runs.tsx';

/**
 * Without a store page the second button is left out, and the first one and the paragraph speak of
 * setting up instead of installing.
 */
const isInStore = storePage !== '';

type BrowserConnectionProps = {
  state: HostingConnectorState;
  onError: (sentence: string) => void;
};

/** Helps a person whose browser extension a run waits for. */
export function BrowserConnection({ state, onError }: BrowserConnectionProps) {
  const t = useT();
  // Both buttons share this one operation, so while either request is under way both are disabled.
  const { isBusy: isOpening, operate } = useOperation();
  /** The run for which Chrome was opened. */
  const [opened, setOpened] = useState('');
  const { runId, status } = state;
  // A failed run still asks for the extension's state; a stopped one does not.
  const { problem } = useExtension(status !== 'stopped');

  const show = (action: 'browser-setup' | 'browser-connection') =>
    operate(async () => {
      // Clears the parent's earlier sentence, so that an old failure does not stand beside a new
      // attempt.
      onError('');
      // Takes the waiting note away until this request has succeeded. A repeated set-up leaves the
      // note standing.
      if (action === 'browser-connection') setOpened('');
      try {
        if (!window.trellane) throw new Error(t('websites.HostingConnectorDesktopUnavailable'));
        await window.trellane.hostingConnector({ action, runId });
        // Reached only when the bridge call did not reject. Keeping the run's id instead of a flag
        // makes the note vanish by itself when `state` moves on to another run.
        setOpened(runId);
      } catch {
        // The sentence depends on the action alone. Nothing is thrown on from here, so the parent
        // shows the failure.
        onError(
          t(
            action === 'browser-setup'
              ? 'websites.HostingConnectorCouldnTOpenBrowserBridgeSetup'
              : 'websites.HostingConnectorCouldnTOpenBrowserBridgeTry',
          ),
        );
      }
    });

  // While the run is active, `Failure` tells the problem, and `AddExtension` is left out if that
  // problem itself asks for the extension. For a run that is no longer active `Failure` is absent,
  // so any problem brings `AddExtension`.
  return (
    <div className="flex flex-col items-start gap-2">
      <h3 className="flex items-center gap-2 text-strong">
        <TriangleAlert className="size-4 text-warn" />
        {t(
          status === 'stopped'
            ? 'websites.HostingConnectorBrowserConnectionStopped'
            : status === 'failed'
              ? 'websites.HostingConnectorBrowserConnectionFailed'
              : 'websites.HostingConnectorBrowserBridgeIsnTConnected',
        )}
      </h3>
      <p className="text-muted">
        {isInStore
          ? t('websites.HostingConnectorInstallBrowserBridgeInChromeTo')
          : `${t('websites.HostingConnectorSetUpTheVerifiedBrowserBridge')} ${t('websites.HostingConnectorChooseSetUpBrowserBridgeIn')}`}
      </p>
      {connectionActive(state) && <Failure text={problem} />}
      {problem && !(connectionActive(state) && asksForExtension(problem)) && (
        <AddExtension variant="outline" />
      )}
      {connectionActive(state) && (
        <div className="flex flex-wrap gap-2">
          <Button disabled={isOpening} onClick={() => show('browser-setup')}>
            <BusyText
              busy={isOpening}
              idle={t(
                isInStore
                  ? 'websites.HostingConnectorInstallExtension'
                  : 'websites.HostingConnectorSetUpBrowserBridge',
              )}
              working={t('websites.HostingConnectorOpening')}
            />
          </Button>
          {isInStore && (
            <Button
              variant="outline"
              disabled={isOpening}
              onClick={() => show('browser-connection')}
            >
              <BusyText
                busy={isOpening}
                idle={t('websites.HostingConnectorOpenInstalledExtension')}
                working={t('websites.HostingConnectorOpening')}
              />
            </Button>
          )}
        </div>
      )}
      {connectionActive(state) && opened === runId && (
        <p role="status">{t('websites.HostingConnectorWaitingForChromeInstallOrEnable')}</p>
      )}
    </div>
  );
}
