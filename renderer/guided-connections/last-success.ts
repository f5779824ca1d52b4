import type { HostingConnectorState } from '../../shared/bridge/index.ts';
import { ownAccesses, type WorkspaceSnapshot } from '../../shared/cloud/index.ts';

type Run = Pick<HostingConnectorState, 'hostingId' | 'purpose' | 'status' | 'targetDomain'>;

/** When the service has last got into what a run was to connect, in whichever way; empty while it can't. */
export function lastSuccess(
  { hostingId, purpose, status, targetDomain }: Run,
  { hosting, sites }: Pick<WorkspaceSnapshot, 'hosting' | 'sites'>,
): string {
  if (purpose === 'website')
    return latest(
      sites
        .filter(
          ({ hosting_id, url }) =>
            hosting_id === hostingId && URL.parse(url)?.hostname === targetDomain,
        )
        .map(({ verified_at }) => verified_at),
    );
  const { connection } = hosting.find(({ id }) => id === hostingId) ?? {};
  if (!connection) return '';
  if (connection.api) return connection.api.connectedAt ?? '';
  const own = Object.values(ownAccesses(connection));
  // One that has connected a single server tells of no other.
  const chosen =
    status === 'complete' ? own.filter(({ hostname }) => hostname === `ssh.${targetDomain}`) : [];
  const accesses = chosen.length ? chosen : [connection.ssh, ...own];
  return latest(accesses.map((access) => access?.verifiedAt));
}

const latest = (times: readonly (string | null | undefined)[]) =>
  times
    .flatMap((time) => time ?? [])
    .toSorted()
    .at(-1) ?? '';
