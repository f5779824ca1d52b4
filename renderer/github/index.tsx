import { createContext, type ReactNode, useContext, useEffect, useMemo, useState } from 'react';
import { accountRequests, type GitHubConnection } from '../../shared/cloud/index.ts';
import { accountApi, githubSignInEvent } from '../cloud/index.ts';
import { useT } from '../language/index.ts';

/** Raised on the window by every screen that has read the connection anew. */
export const githubConnectionChangedEvent = 'trellane:github-connection-changed';

type Connections = {
  /** Null until it was read for the first time. */
  connection: GitHubConnection | null;
  /** The last reading failed; the connection is the one known before. */
  failed: boolean;
};

const AccountConnections = createContext<(Connections & { retry: () => void }) | undefined>(
  undefined,
);

/** Whether the signed-in person's GitHub account is connected, for all screens below. */
export function AccountConnectionsProvider({ children }: { children: ReactNode }) {
  const [state, setState] = useState<Connections>({ connection: null, failed: false });
  const [attempt, setAttempt] = useState(0);

  // biome-ignore lint/correctness/useExhaustiveDependencies: each attempt reads anew
  useEffect(() => {
    let generation = 0;
    let reading = false;
    async function read() {
      if (reading) return;
      reading = true;
      const own = ++generation;
      const apply = (next: (previous: Connections) => Connections) => {
        if (own === generation) setState(next);
      };
      try {
        const connection = await accountApi(accountRequests.gitHubConnection, {});
        apply(() => ({ connection, failed: false }));
      } catch {
        apply((previous) => ({ ...previous, failed: true }));
      } finally {
        reading = false;
      }
    }
    const signedOut = () => {
      generation++;
      setState(({ connection }) => ({
        connection: { ...connection, connected: false, login: '' },
        failed: false,
      }));
    };
    read();
    window.addEventListener('focus', read);
    window.addEventListener(githubSignInEvent, signedOut);
    return () => {
      generation++;
      window.removeEventListener('focus', read);
      window.removeEventListener(githubSignInEvent, signedOut);
    };
  }, [attempt]);

  useEffect(() => {
    const retry = () => setAttempt((count) => count + 1);
    window.addEventListener(githubConnectionChangedEvent, retry);
    return () => window.removeEventListener(githubConnectionChangedEvent, retry);
  }, []);

  const value = useMemo(
    () => ({ ...state, retry: () => setAttempt((count) => count + 1) }),
    [state],
  );
  return <AccountConnections value={value}>{children}</AccountConnections>;
}

export function useAccountConnections() {
  const value = useContext(AccountConnections);
  if (!value) throw new Error('AccountConnectionsProvider is required');
  return value;
}
/** Says where the repositories are, to whoever would look for them at GitHub. */
export function KeptHere() {
  const t = useT();
  const { connection } = useAccountConnections();
  // A service that doesn't say where GitHub is has not been asked yet.
  return connection?.gitHub === null ? (
    <p className="text-muted">{t('common.repositoriesKeptHere')}</p>
  ) : null;
}
export { RepositoryRequests } from './repository-requests.tsx';
