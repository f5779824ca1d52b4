import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { accountRequests, type GitHubConnection } from '../../shared/cloud/index.ts';
import { accountApi, ask, githubSignInEvent } from '../cloud/index.ts';
import { githubConnectionChangedEvent, KeptHere } from '../github/index.tsx';
import { Badge, Button, Failure, Loading } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { useOperation } from '../window/index.ts';

const WATCH_EVERY = 2_000;
const WATCH_FOR = 10 * 60_000;

const openOutside = (address: string) => window.open(address, '_blank', 'noopener,noreferrer');

/** The person's GitHub account, and the way to connect it. */
export function GitHubConnectionPanel() {
  const t = useT();
  const [connection, setConnection] = useState<GitHubConnection>();
  const [error, setError] = useState('');
  const { isBusy, failure, operate } = useOperation();
  const isReading = useRef(false);
  /** Until then the person may come back from GitHub any moment. */
  const watchedUntil = useRef(0);

  async function readNow() {
    if (isReading.current) return;
    isReading.current = true;
    try {
      const next = await accountApi(accountRequests.gitHubConnection, {});
      setConnection(next);
      setError('');
      window.dispatchEvent(new Event(githubConnectionChangedEvent));
      // Whoever connects anew was connected before, and may come back with another account.
      if (next.connected && !connection?.connected) watchedUntil.current = 0;
    } catch (failure) {
      setError(failure instanceof Error ? failure.message : String(failure));
    } finally {
      isReading.current = false;
    }
  }
  const read = useEffectEvent(readNow);

  useEffect(() => {
    const readWhileWatched = () => {
      if (Date.now() < watchedUntil.current) read();
    };
    const signedOut = () => setConnection((known) => known && { ...known, connected: false });
    const first = setTimeout(() => read());
    const timer = setInterval(readWhileWatched, WATCH_EVERY);
    window.addEventListener('focus', readWhileWatched);
    window.addEventListener(githubSignInEvent, signedOut);
    return () => {
      clearTimeout(first);
      clearInterval(timer);
      window.removeEventListener('focus', readWhileWatched);
      window.removeEventListener(githubSignInEvent, signedOut);
    };
  }, []);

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
        <Failure text={error} className="mt-2" {...(!connection && { retry: readNow })} />
        <Failure text={failure} className="mt-2" />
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
