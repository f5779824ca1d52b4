import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { z } from 'zod';
import { connectorRequests } from '../../shared/cloud/index.ts';
import { ask } from '../cloud/index.ts';
import { Button, Failure, Loading } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { useIsOpen, useOperation, useWorkspace } from '../window/index.ts';
import { contentsquareAuthorizationUrl, openAuthorization } from './authorization.ts';
import type { PersonalConnection } from './personal-connection.ts';
import { WhatIsRead } from './what-is-read.tsx';

const READ_EVERY = 4000;
const LONGEST_SIGN_IN = 600_000;

const projectList = z.object({ content: z.array(z.object({ text: z.string().default('') })) });

/** The person's own Contentsquare, which the cloud service reads for them. */
export function ContentsquareDetails({ connection }: { connection: PersonalConnection }) {
  const t = useT();
  const { orgId: org } = useWorkspace();
  const { isBusy, failure, setFailure, operate } = useOperation();
  const [isWaiting, setWaiting] = useState(false);
  const [projects, setProjects] = useState('');
  const isOpen = useIsOpen();
  /** How often the person has done something: what was asked before that says nothing any more. */
  const changes = useRef(0);
  const { status, account } = connection.status ?? {};
  const unread =
    connection.failure && t('connections.ContentsquareDetailsConnectionStatusCouldNotBeLoaded');

  const read = async () => {
    const before = changes.current;
    const next = await ask(connectorRequests.personalContentsquare, { org });
    if (!isOpen.current || changes.current !== before) return;
    connection.report(next);
    if (next.status === 'connected') setWaiting(false);
  };
  const begin = (work: () => Promise<void>) =>
    operate(() => {
      changes.current++;
      return work().catch(() => {
        throw new Error(t('connections.ContentsquareDetailsTheRequestCouldNotBeCompleted'));
      });
    });

  const look = useEffectEvent(() => void read().catch(() => {}));
  const giveUp = useEffectEvent(() => {
    setWaiting(false);
    setFailure(t('connections.ContentsquareDetailsSignInTimedOutStartA'));
  });
  useEffect(() => {
    if (!isWaiting) return;
    const reading = setInterval(look, READ_EVERY);
    const limit = setTimeout(giveUp, LONGEST_SIGN_IN);
    return () => {
      clearInterval(reading);
      clearTimeout(limit);
    };
  }, [isWaiting]);

  const connect = () =>
    begin(async () => {
      const { url } = await ask(connectorRequests.connectContentsquare, { org });
      if (!isOpen.current) return;
      openAuthorization(contentsquareAuthorizationUrl(url));
      setWaiting(true);
    });
  const cancel = () =>
    begin(async () => {
      await ask(connectorRequests.cancelContentsquare, { org });
      setWaiting(false);
      await read();
    });
  const showProjects = () =>
    begin(async () => {
      const body = { tool: 'list-projects', arguments: {} };
      const answer = await ask(connectorRequests.readContentsquare, { org, body });
      setProjects(
        projectList
          .parse(answer)
          .content.map(({ text }) => text)
          .join('\n'),
      );
    });
  const disconnect = () =>
    begin(async () => {
      await ask(connectorRequests.disconnectContentsquare, { org });
      setWaiting(false);
      setProjects('');
      connection.report({ provider: 'hotjar', status: 'disconnected' });
    });

  return (
    <>
      <Failure text={failure || unread} />
      {!status && !failure && !unread && (
        <Loading>{t('connections.ContentsquareDetailsCheckingConnectionStatus')}</Loading>
      )}
      {status === 'unavailable' && (
        <p>{t('connections.ContentsquareDetailsContentsquareSignInIsNotAvailable')}</p>
      )}
      {status === 'reconnect' && (
        <p>{t('connections.ContentsquareDetailsReconnectToRenewYourContentsquareAccess')}</p>
      )}
      {isWaiting && (
        <p role="status">{t('connections.ContentsquareDetailsFinishSigningInInYourBrowser')}</p>
      )}
      <WhatIsRead
        heading={t('connections.ContentsquareDetailsWhatTrellaneCanAccess')}
        items={[
          t('connections.ContentsquareDetailsContentsquareProjectsYourAccountCanAccess'),
          t('connections.ContentsquareDetailsAvailablePageAndSiteMetricsThrough'),
        ]}
        limits={[
          t('connections.ContentsquareDetailsReadOnlyAccessYourContentsquarePermissions'),
          t('connections.ContentsquareDetailsAvailableDataDependsOnYourContentsquare'),
        ]}
      />
      {status === 'connected' && (
        <p role="status">{t('connections.ContentsquareDetailsContentsquareConnected')}</p>
      )}
      <div className="flex flex-wrap gap-3">
        {status !== 'connected' && !isWaiting && (
          <Button disabled={isBusy || !status || status === 'unavailable'} onClick={connect}>
            {t(
              status === 'reconnect'
                ? 'connections.ContentsquareDetailsReconnectContentsquare'
                : 'connections.ContentsquareDetailsConnectContentsquare',
            )}
          </Button>
        )}
        {isWaiting && (
          <Button variant="outline" disabled={isBusy} onClick={cancel}>
            {t('connections.ContentsquareDetailsCancelSignIn')}
          </Button>
        )}
        <Button variant="outline" disabled={isBusy} onClick={() => begin(read)}>
          {t('connections.ContentsquareDetailsRefreshStatus')}
        </Button>
        {status === 'connected' && (
          <Button variant="outline" disabled={isBusy} onClick={showProjects}>
            {t('connections.ContentsquareDetailsViewProjects')}
          </Button>
        )}
        {(status === 'connected' || account) && (
          <Button variant="outline" disabled={isBusy} onClick={disconnect}>
            {t('connections.ContentsquareDetailsDisconnect')}
          </Button>
        )}
      </div>
      {projects && (
        <section aria-label={t('connections.ContentsquareDetailsContentsquareProjects')}>
          <h2 className="font-semibold text-strong">
            {t('connections.ContentsquareDetailsYourProjects')}
          </h2>
          <p className="wrap-anywhere whitespace-pre-wrap">{projects}</p>
        </section>
      )}
    </>
  );
}
