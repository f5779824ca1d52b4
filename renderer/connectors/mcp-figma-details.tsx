/*
 * Shows the person's Figma connection and offers the actions that fit its status. One loop asks
 * for the status again and again, while the buttons send connect or disconnect; answers from both
 * go through `keep`, which updates the page and tells the parent. A counter of changes decides
 * whether a status answer is still current. A failed check and a failed action are shown apart
 * from each other.
 */
import { useRef, useState } from 'react';
import type { ServiceConnectorStatus } from '../../shared/bridge/index.ts';
import type { LabelKey } from '../../shared/texts/index.ts';
import { Badge, Button, Failure } from '../kit/index.ts';
import { ownedCopy, useT } from '../language/index.ts';
import { useLoad, useNavigation, useOperation, useWorkspace } from '../window/index.ts';
import type { CatalogueEntry } from './catalogue.ts';
import { Heading } from './heading.tsx';
import { askFigma } from './personal-connection.ts';
import { WhatIsRead } from './what-is-read.tsx';

type McpFigmaDetailsProps = {
  connector: CatalogueEntry;
  onStatus: (status: ServiceConnectorStatus) => void;
};

/**
 * Milliseconds between the end of one status check and the start of the next.
 */
const READ_EVERY = 4000;

const WORDS: Record<ServiceConnectorStatus['status'], string> = {
  connected: 'Connected',
  connecting: 'Waiting for sign-in',
  disconnected: 'Not connected',
  reconnect: 'Reconnect needed',
  unavailable: 'Not available',
};

/** Why Figma can't be connected on this computer, and the page that helps. */
const REASONS: Record<
  NonNullable<ServiceConnectorStatus['reason']>,
  { text: LabelKey; link: LabelKey; page: 'settings' | 'contact' }
> = {
  'codex-missing': {
    text: 'connections.McpFigmaDetailsCodexIsNotInstalled',
    link: 'connections.McpFigmaDetailsOpenSettings',
    page: 'settings',
  },
  'codex-outdated': {
    text: 'connections.McpFigmaDetailsCodexNeedsAnUpdate',
    link: 'connections.McpFigmaDetailsOpenSettings',
    page: 'settings',
  },
  'codex-failed': {
    text: 'connections.McpFigmaDetailsCodexCouldNotStart',
    link: 'connections.McpFigmaDetailsContactUs',
    page: 'contact',
  },
};

/** The person's own Figma on the desktop, where Codex signs them in and reads for them. */
export function McpFigmaDetails({ connector, onStatus }: McpFigmaDetailsProps) {
  const t = useT();
  const { orgId } = useWorkspace();
  const { navigate } = useNavigation();
  const { isBusy, failure, operate } = useOperation();
  const [latest, setLatest] = useState<ServiceConnectorStatus>();
  const [isUnread, setUnread] = useState(false);
  /** How often the person has connected or disconnected: what was asked before that says nothing any more. */
  const changes = useRef(0);
  // The default stands in when no reason was given. It has an effect only while the status is
  // unavailable, so that such a page still has a text and a button.
  const { status, reason = 'codex-failed' } = latest ?? {};
  const problem = status === 'unavailable' ? REASONS[reason] : undefined;

  // Any answer that is kept also clears the failed check, even when it came from connecting or
  // disconnecting.
  const keep = (answer: ServiceConnectorStatus) => {
    setLatest(answer);
    setUnread(false);
    onStatus(answer);
  };
  // The default lets the retry button call this outside the loop; then the counter alone decides
  // whether the answer counts.
  async function read(isWanted = () => true) {
    const before = changes.current;
    // If a check starts at 0 changes and the person presses connect, the counter becomes 1 and the
    // late answer is dropped. Otherwise it could put the old status back over the newer one.
    const counts = () => isWanted() && changes.current === before;
    try {
      const answer = await askFigma(orgId, 'status');
      if (counts()) keep(answer);
    } catch {
      // The last known status stays in `latest`, so its badge remains beside the failure. Without
      // one, the badge that says checking gives way to the failure.
      if (counts()) setUnread(true);
    }
  }
  useLoad(async (isWanted) => {
    // Each check is awaited before the pause, so a slow answer delays the next question and the
    // loop's own checks don't overlap. `read` catches its failures, so one failed check doesn't
    // end the loop. Once the load is no longer wanted, the loop stops after its current wait.
    while (isWanted()) {
      await read(isWanted);
      await new Promise((resolve) => setTimeout(resolve, READ_EVERY));
    }
  }, orgId);

  const change = (action: 'connect' | 'disconnect') =>
    operate(async () => {
      // Must come before the request, so that checks already on their way are outdated at once. A
      // check that starts after this still counts, and the status can move on while the request is
      // running.
      changes.current++;
      // Whatever went wrong, the person gets this one text. The throw also skips `keep`, so the
      // status shown stays as it was until the next check.
      const answer = await askFigma(orgId, action).catch(() => {
        throw new Error(t('connections.McpFigmaDetailsTheRequestCouldNotCompleteCheck'));
      });
      keep(answer);
    });

  return (
    <>
      <Heading connector={connector}>
        {(status === 'disconnected' || status === 'reconnect') && (
          <Button disabled={isBusy} onClick={() => change('connect')}>
            {t(
              status === 'reconnect'
                ? 'connections.McpFigmaDetailsReconnectFigma'
                : 'connections.McpFigmaDetailsConnectFigma',
            )}
          </Button>
        )}
        {problem && <Button onClick={() => navigate(problem.page)}>{t(problem.link)}</Button>}
        {(status === 'connected' || status === 'connecting' || status === 'reconnect') && (
          <Button variant="secondary" disabled={isBusy} onClick={() => change('disconnect')}>
            {t(
              status === 'connecting'
                ? 'connections.McpFigmaDetailsCancelSignIn'
                : 'connections.McpFigmaDetailsDisconnect',
            )}
          </Button>
        )}
      </Heading>
      <p>{t(connector.description)}</p>
      {(status || !isUnread) && (
        <div role="status" className="flex flex-wrap items-center gap-3">
          <Badge variant={status === 'connected' ? 'default' : 'outline'}>
            {status ? ownedCopy(WORDS[status]) : t('connections.McpFigmaDetailsChecking')}
          </Badge>
          {t(problem?.text ?? sentenceOf(status))}
        </div>
      )}
      <Failure
        text={isUnread && t('connections.McpFigmaDetailsTheConnectionCouldNotBeChecked')}
        retry={() => read()}
      />
      <Failure text={failure} />
      <WhatIsRead
        heading={t('connections.McpFigmaDetailsWhatTrellaneCanAccess')}
        items={[
          t('connections.McpFigmaDetailsFilesAndFramesYouShareBy'),
          t('connections.McpFigmaDetailsDesignContextLayoutVariablesAndScreenshots'),
        ]}
        limits={[t('connections.McpFigmaDetailsReadOnlyAccessThroughFigmaS')]}
      />
    </>
  );
}

/**
 * Used when there is no problem text, so the last line serves disconnected, reconnect and a status
 * not yet known.
 */
function sentenceOf(status: ServiceConnectorStatus['status'] | undefined): LabelKey {
  if (status === 'connecting') return 'connections.McpFigmaDetailsFinishSigningInToFigmaIn';
  if (status === 'connected') return 'connections.McpFigmaDetailsFigmaIsConnectedForYouIn';
  return 'connections.McpFigmaDetailsSignInWithYourOwnFigma';
}
