import { useEffect, useRef } from 'react';
import { accountRequests } from '../../shared/cloud/index.ts';
import { ask, useRemote } from '../cloud/index.ts';
import { KeptHere } from '../github/index.tsx';
import { Badge, Button, Failure, Loading } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { useOperation } from '../window/index.ts';

const WATCH_EVERY = 2_000;
const WATCH_FOR = 10 * 60_000;

const openOutside = (address: string) => window.open(address, '_blank', 'noopener,noreferrer');

/** The person's GitHub account, and the way to connect it. */
export function GitHubConnectionPanel() {
  const t = useT();
  const { value: connection, error, reload } = useRemote(accountRequests.gitHubConnection, {});
  const { isBusy, failure, operate } = useOperation();
  /** Until then the person may come back from GitHub any moment. */
  const watchedUntil = useRef(0);
  const isConnected = connection?.connected ?? false;
  useEffect(() => {
    // Whoever connects anew was connected before, and may come back with another account.
    if (isConnected) watchedUntil.current = 0;
  }, [isConnected]);
  useEffect(() => {
    const timer = setInterval(() => {
      if (Date.now() < watchedUntil.current) reload();
    }, WATCH_EVERY);
    return () => clearInterval(timer);
  }, [reload]);

  const connect = () =>
    operate(async () => {
      const { url } = await ask(accountRequests.connectGitHub, { body: {} });
      watchedUntil.current = Date.now() + WATCH_FOR;
      openOutside(url);
    });

  const accessPage = connection?.accessPage;
  return (
    <section aria-label={t('common.GitHubConnectionGitHubConnection')} className="settings-row">
      <div className="flex min-w-0 flex-1 flex-col">
        <span className="flex items-center gap-2">
          <strong className="font-medium text-strong">GitHub</strong>
          {connection?.connected && (
            <Badge variant="secondary">{t('common.GitHubConnectionConnected')}</Badge>
          )}
        </span>
        {connection?.connected && connection.login && (
          <span className="text-muted text-small">@{connection.login}</span>
        )}
        <KeptHere />
        {!connection && !error && (
          <Loading className="text-small">{t('common.GitHubConnectionLoadingConnection')}</Loading>
        )}
        <Failure text={failure} className="mt-2" />
        <Failure text={error} className="mt-2" retry={reload} />
      </div>
      {connection?.connected && accessPage && (
        <Button variant="outline" onClick={() => openOutside(accessPage)}>
          {t('common.GitHubConnectionManageRepositoryAccess')}
        </Button>
      )}
      {connection && (
        <Button
          variant={connection.connected ? 'outline' : 'default'}
          disabled={isBusy}
          onClick={connect}
        >
          {t(
            isBusy
              ? 'common.GitHubConnectionOpeningGitHub'
              : connection.connected
                ? 'connections.accountsReconnect'
                : 'common.GitHubConnectionConnect',
          )}
        </Button>
      )}
    </section>
  );
}
