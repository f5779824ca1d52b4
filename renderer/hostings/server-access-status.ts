import { type Hosting, ownAccesses } from '../../shared/cloud/index.ts';
import type { LabelKey } from '../../shared/texts/index.ts';
import { isCustomServerHosting } from './kinds.ts';

/** How far Trellane has got into one server of a hosting. */
export function serverAccessStatus(
  hosting: Hosting,
  serverId: string,
  server: {
    /** The account has no other. */
    isAlone: boolean;
    /** A website there works. */
    isUsed: boolean;
  },
): { label: LabelKey; checkedAt?: string | undefined } {
  const { ssh } = hosting.connection;
  const access = ownAccesses(hosting.connection)[serverId];
  const isOther = !access && server.isAlone && ssh?.hasChanged;
  if (access?.pendingFingerprint || isOther)
    return { label: 'websites.HostingServersOtherIdentity' };
  if (access?.verifiedAt)
    return {
      label: 'websites.hostinginventoryConnectionEstablished',
      checkedAt: access.verifiedAt,
    };
  if (isCustomServerHosting(hosting) && server.isAlone && ssh?.verifiedAt)
    return { label: 'websites.hostinginventoryServerAccessVerified', checkedAt: ssh.verifiedAt };
  if (server.isUsed) return { label: 'websites.hostinginventoryWebsiteAccessVerified' };
  return {
    label: access?.publicKey
      ? 'websites.hostinginventoryKeyPreparedServerAccessNotVerified'
      : 'websites.hostinginventoryServerAccessNotVerified',
  };
}
