import { createContext, type ReactNode, useContext, useMemo } from 'react';
import { accountRequests, type GitHubConnection } from '../../shared/cloud/index.ts';
import { useRemote } from '../cloud/index.ts';
import { useT } from '../language/index.ts';

type Connections = {
  /** Null until it was read for the first time. */
  connection: GitHubConnection | null;
  /** The last reading failed; the connection is the one known before. */
  failed: boolean;
  retry: () => void;
};

const AccountConnections = createContext<Connections | undefined>(undefined);

/** Whether the signed-in person's GitHub account is connected, for all screens below. */
export function AccountConnectionsProvider({ children }: { children: ReactNode }) {
  const { value, error, reload } = useRemote(
    accountRequests.gitHubConnection,
    {},
    { atFocus: true },
  );
  const connections = useMemo(
    () => ({ connection: value ?? null, failed: error !== undefined, retry: reload }),
    [value, error, reload],
  );
  return <AccountConnections value={connections}>{children}</AccountConnections>;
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
  return connection?.gitHub === null ? (
    <p className="text-muted">{t('common.repositoriesKeptHere')}</p>
  ) : null;
}
export { RepositoryRequests } from './repository-requests.tsx';
