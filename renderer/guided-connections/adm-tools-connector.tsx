/*
 * Starts the authorization of an ADM Tools account and shows the run's state until it completes,
 * fails or is stopped. The run lives in useHostingRun under the hosting's id; this component
 * starts it, passes on choices and sends further actions over the desktop bridge. When a run
 * completes, the effect has the parent read the hosting anew, once for each run. Errors from these
 * calls are kept here, apart from the failure message of the run itself.
 */
import { Check, LoaderCircle } from 'lucide-react';
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { Button, Failure } from '../kit/index.ts';
import { ownedCopy, useT } from '../language/index.ts';
import { thisComputer } from '../this-computer/index.ts';
import { connectionActive, useHostingRun } from './runs.tsx';

type AdmToolsConnectorProps = {
  /**
   * The run is looked up by this id.
   */
  hostingId: string;
  /** The account has been authorized before. */
  connected: boolean;
  /**
   * Locks only the button that starts a run; choices and the stop button of an active run stay
   * usable.
   */
  busy: boolean;
  /** Reads the hosting anew. */
  onConnected: () => Promise<unknown>;
};

/** Connects an ADM Tools account through the person's own browser, and follows how that goes. */
export function AdmToolsConnector(props: AdmToolsConnectorProps) {
  const { hostingId, connected, busy, onConnected } = props;
  const t = useT();
  const bridge = window.trellane;
  const { state, start, hasChosen, choose } = useHostingRun(hostingId);
  const [error, setError] = useState('');
  // Decides between the button that starts a run and the controls of one under way, so the two are
  // not shown together.
  const isActive = connectionActive(state);
  // Holds the run's id and not just a yes, so that a second completed run can be told from the
  // first.
  const complete = state?.status === 'complete' ? state.runId : undefined;
  // Starts with a run that was complete at mounting, which therefore causes no new reading.
  // Mounted with 'a' complete, nothing happens; when 'b' completes later, the hosting is read.
  const read = useRef(complete);

  // As an effect event it uses the latest onConnected and t, without a change of either running
  // the effect again.
  const onComplete = useEffectEvent(() =>
    onConnected().catch(() => setError(t('websites.AdmToolsRefresh'))),
  );
  // While a new run is under way complete is undefined, so the effect returns early and the ref
  // keeps the last id that was handled.
  useEffect(() => {
    if (!complete || read.current === complete) return;
    // Noted before the reading starts, so a failed reading shows its message and is not repeated
    // for the same run.
    read.current = complete;
    onComplete();
  }, [complete]);

  // Acts on the present run by its id and does nothing without one. Where there is no bridge the
  // optional call skips the whole chain, the catch included. An earlier error is cleared first, so
  // a message on screen belongs to the latest action.
  const ask = (action: 'stop' | 'browser-setup' | 'browser-connection') => {
    if (!state) return;
    setError('');
    bridge
      ?.hostingConnector({ action, runId: state.runId })
      .catch(() =>
        setError(
          t(action === 'stop' ? 'websites.AdmToolsStopError' : 'websites.AdmToolsBrowserError'),
        ),
      );
  };

  return (
    <div className="flex flex-col items-start gap-3">
      {connected && (
        <p className="flex items-center gap-2">
          <Check className="size-4 text-ok" /> {t('websites.AdmToolsConnected')}
        </p>
      )}
      {!thisComputer().hasExtension && <p className="text-muted">{t('websites.AdmToolsOnMac')}</p>}
      {!isActive && thisComputer().hasExtension && (
        <>
          {!connected && <p className="text-muted">{t('websites.AdmToolsAuthorize')}</p>}
          <Button
            variant={connected ? 'outline' : 'default'}
            disabled={busy || !bridge}
            onClick={() => {
              // Clears what an earlier run or action left behind before the new run begins.
              setError('');
              start({ authorization: 'adm-tools' });
            }}
          >
            {t(connected ? 'websites.AdmToolsReconnect' : 'websites.AdmToolsConnect')}
          </Button>
        </>
      )}
      {!bridge && thisComputer().hasExtension && (
        <p className="text-muted">{t('websites.AdmToolsDesktop')}</p>
      )}
      <Failure text={state?.status === 'failed' && state.message} />
      {state && state.status !== 'failed' && (
        <p role="status" className="flex items-center gap-2">
          {state.status === 'running' && <LoaderCircle className="size-4 animate-spin" />}
          {complete ? t('websites.AdmToolsChooseWebsite') : ownedCopy(state.message)}
        </p>
      )}
      {isActive && (
        <div className="flex flex-wrap gap-2">
          {state?.choices?.map((choice) => (
            <Button
              key={choice}
              variant="outline"
              disabled={hasChosen}
              onClick={() =>
                choose(choice).catch(() => setError(t('websites.AdmToolsBrowserError')))
              }
            >
              {ownedCopy(state.choiceLabels?.[choice] ?? choice)}
            </Button>
          ))}
          {state?.browserWaiting && (
            <>
              <Button onClick={() => ask('browser-connection')}>
                {t('websites.AdmToolsConnectBrowser')}
              </Button>
              <Button variant="outline" onClick={() => ask('browser-setup')}>
                {t('websites.AdmToolsInstallBridge')}
              </Button>
            </>
          )}
          <Button variant="outline" onClick={() => ask('stop')}>
            {t('websites.AdmToolsStop')}
          </Button>
        </div>
      )}
      <Failure text={error} />
    </div>
  );
}
