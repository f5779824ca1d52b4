import { type Hosting, ownAccesses, type WorkspaceSnapshot } from '../../shared/cloud/index.ts';
import type { LabelKey } from '../../shared/texts/index.ts';

type Server = Pick<WorkspaceSnapshot['hosting_servers'][number], 'id' | 'legacy'>;

/** How far Trellane has got into one server of a hosting; `isUsed` where a website there works. */
export function serverAccessStatus(
  { connection }: Hosting,
  { id, legacy }: Server,
  isUsed: boolean,
): { label: LabelKey; checkedAt?: string | undefined } {
  // The hosting's own access leads to its built-in server, and to no other.
  const { ssh } = connection;
  const own = ownAccesses(connection)[id];
  if (legacy ? ssh?.hasChanged : own?.pendingFingerprint)
    return { label: 'websites.HostingServersOtherIdentity' };
  const checkedAt = (legacy ? ssh : own)?.verifiedAt;
  if (checkedAt)
    return {
      label: legacy
        ? 'websites.hostinginventoryServerAccessVerified'
        : 'websites.hostinginventoryConnectionEstablished',
      checkedAt,
    };
  if (isUsed) return { label: 'websites.hostinginventoryWebsiteAccessVerified' };
  return {
    label: own?.publicKey
      ? 'websites.hostinginventoryKeyPreparedServerAccessNotVerified'
      : 'websites.hostinginventoryServerAccessNotVerified',
  };
}
