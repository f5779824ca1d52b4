/*
 * Shows a person's own Figma connection and lets them connect, check, refresh or disconnect it.
 * The status lives in the `connection` that is passed in: an action asks the service and hands the
 * result to `report`, and the status that comes back decides which buttons are drawn. Signing in
 * happens in the browser, so connecting ends with a notice and the new status appears after a
 * refresh. All actions run through `begin` and share one busy flag and one failure, also with the
 * dialog.
 */
import { useRef, useState } from 'react';
import { connectorRequests } from '../../shared/cloud/index.ts';
import { ask } from '../cloud/index.ts';
import { Badge, BusyText, Button, ConfirmDialog, Failure, formatDateTime } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { useIsOpen, useNavigation, useOperation, useWorkspace } from '../window/index.ts';
import { authorizationUrl, openAuthorization } from './authorization.ts';
import type { CatalogueEntry } from './catalogue.ts';
import { connectorError } from './connector-error.ts';
import { Heading } from './heading.tsx';
import type { PersonalConnection } from './personal-connection.ts';
import { WhatIsRead } from './what-is-read.tsx';

type WebFigmaDetailsProps = { connector: CatalogueEntry; connection: PersonalConnection };

/** The person's own Figma in the web console, where the cloud service keeps their access. */
export function WebFigmaDetails({ connector, connection }: WebFigmaDetailsProps) {
  const t = useT();
  const { orgId: org } = useWorkspace();
  const { navigate } = useNavigation();
  const { isBusy, failure, operate } = useOperation();
  const [notice, setNotice] = useState('');
  const [isLeaving, setLeaving] = useState(false);
  const isOpen = useIsOpen();
  // Refresh is drawn in every status, which makes it a place the focus can go to when other
  // buttons disappear.
  const refresh = useRef<HTMLButtonElement>(null);
  const { report } = connection;
  // Before the first report all three are undefined. The view then says that it is checking, or
  // that the status could not be loaded if there is an error.
  const { status, account, checkedAt } = connection.status ?? {};
  // The failure of an action goes before the one from loading; an empty one lets the other
  // through.
  const error = failure || connection.failure;

  const begin = (work: () => Promise<void>) => {
    setNotice('');
    return operate(() =>
      work().catch((reason) => {
        throw new Error(connectorError(reason));
      }),
    );
  };
  // Kept apart from `begin`, because `check` needs it within its own work and drops its failure
  // there.
  const read = async () => report(await ask(connectorRequests.personalFigma, { org }));
  const connect = () =>
    begin(async () => {
      const { url } = await ask(connectorRequests.connectFigma, { org });
      // It would take the place of what they have opened since.
      if (!isOpen.current) return;
      openAuthorization(authorizationUrl(url));
      setNotice(t('connections.ConnectorsPanelFinishInYourBrowserThenRefresh'));
    });
  const check = () =>
    begin(async () => {
      try {
        report(await ask(connectorRequests.checkFigma, { org }));
      } catch (reason) {
        // A failed check can mean that the status is no longer what is shown, so it is read before
        // the failure is passed on. A failure of this reading is dropped, so that the person
        // learns why the check itself failed.
        await read().catch(() => {});
        throw reason;
      }
      setNotice(t('connections.ConnectorsPanelFigmaAccessVerified'));
    });
  async function disconnect() {
    // Becomes true as the last step of the work. If the request fails it stays false, and the
    // dialog remains open with the failure in it.
    let hasLeft = false;
    await begin(async () => {
      await ask(connectorRequests.disconnectFigma, { org });
      // Reported without asking again. This report has no account, so the account details and the
      // Disconnect button vanish with it.
      report({ provider: 'figma', status: 'disconnected' });
      setNotice(t('connections.ConnectorsPanelFigmaDisconnectedFromThisWorkspace'));
      hasLeft = true;
    });
    // Only now a button can take the focus.
    if (hasLeft) setLeaving(false);
  }

  // The status picks the button in the heading: 'disconnected' and 'reconnect' share one,
  // 'unavailable' leads to the contact page, 'connected' offers a check, and an unknown status
  // gives none. Disconnect depends on `account` instead, so it can also stand beside 'reconnect'.
  return (
    <>
      <Heading connector={connector}>
        {(status === 'disconnected' || status === 'reconnect') && (
          <Button disabled={isBusy} onClick={connect}>
            <BusyText
              busy={isBusy}
              idle={t(
                status === 'reconnect'
                  ? 'connections.ConnectorsPanelReconnectFigma'
                  : 'connections.ConnectorsPanelConnectFigma',
              )}
              working={t('connections.ConnectorsPanelWorking')}
            />
          </Button>
        )}
        {status === 'unavailable' && (
          <Button onClick={() => navigate('contact')}>
            {t('connections.ConnectorsPanelContactUs')}
          </Button>
        )}
        {status === 'connected' && (
          <Button disabled={isBusy} onClick={check}>
            {t('connections.ConnectorsPanelCheckConnection')}
          </Button>
        )}
      </Heading>
      <p>{t(connector.description)}</p>
      <Failure text={error} />
      {notice && <p role="status">{notice}</p>}
      {status === 'unavailable' && (
        <p className="flex flex-wrap items-center gap-3">
          <Badge variant="outline">{t('connections.ConnectorsPanelNotAvailable')}</Badge>
          {t('connections.ConnectorsPanelTrellaneSFigmaConnectionStillNeeds')}
        </p>
      )}
      {!status && (
        <p role="status">
          {t(
            error
              ? 'connections.ConnectorsPanelConnectionStatusCouldNotBeLoaded'
              : 'connections.ConnectorsPanelCheckingConnectionStatus',
          )}
        </p>
      )}
      {status === 'reconnect' && <p>{t('connections.ConnectorsPanelYourFigmaAccessNeedsToBe')}</p>}
      <WhatIsRead
        heading={t('connections.ConnectorsPanelWhatTrellaneCanAccess')}
        items={[
          t('connections.ConnectorsPanelFilesAndFramesYouChooseTo'),
          t('connections.ConnectorsPanelLayersTextAndLayoutDetailsIn'),
        ]}
        limits={[t('connections.ConnectorsPanelReadOnlyTrellaneCannotEditYour')]}
      />
      {account && (
        <dl>
          <dt className="text-muted">{t('connections.ConnectorsPanelConnectedAccount')}</dt>
          <dd>{account}</dd>
          {checkedAt && (
            <>
              <dt className="text-muted">{t('connections.ConnectorsPanelLastVerified')}</dt>
              <dd>{formatDateTime(checkedAt)}</dd>
            </>
          )}
        </dl>
      )}
      <div className="flex gap-3">
        <Button ref={refresh} variant="outline" disabled={isBusy} onClick={() => begin(read)}>
          {t('connections.ConnectorsPanelRefreshStatus')}
        </Button>
        {account && (
          <Button variant="outline" disabled={isBusy} onClick={() => setLeaving(true)}>
            {t('connections.ConnectorsPanelDisconnect')}
          </Button>
        )}
      </div>
      {isLeaving && (
        <ConfirmDialog
          title={t('connections.ConnectorsPanelDisconnectFigma')}
          description={t('connections.ConnectorsPanelRemoveYourSavedFigmaAccessFrom')}
          keep={t('connections.ConnectorsPanelCancel')}
          confirm={t('connections.ConnectorsPanelDisconnectFigma2')}
          isBusy={isBusy}
          failure={failure}
          onKeep={() => setLeaving(false)}
          onConfirm={disconnect}
          onClosed={(event) => {
            // With an account still there, the Disconnect button still exists and the dialog may
            // return the focus as usual. After disconnecting that button is gone, so the default
            // is prevented and the focus goes to Refresh.
            if (connection.status?.account) return;
            event.preventDefault();
            refresh.current?.focus();
          }}
        />
      )}
    </>
  );
}
