import type { HostingConnectorState } from '../../shared/bridge/index.ts';
import { ownAccesses, type WorkspaceSnapshot } from '../../shared/cloud/index.ts';

type Place = Pick<HostingConnectorState, 'hostingId' | 'purpose' | 'targetDomain'>;

/** When the service has last got into what a run was to connect, in whichever way; empty when it never has. */
export function lastSuccess(
  { hostingId, purpose, targetDomain }: Place,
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
  const found = hosting.find(({ id }) => id === hostingId);
  if (!found) return '';
  const { ssh, api } = found.connection;
  const accesses = [ssh, ...Object.values(ownAccesses(found.connection))];
  return latest([
    found.verified_at,
    api?.connectedAt,
    ...accesses.map((access) => access?.verifiedAt),
  ]);
}

const latest = (times: readonly (string | null | undefined)[]) =>
  times
    .flatMap((time) => time ?? [])
    .toSorted()
    .at(-1) ?? '';
