import { type Hosting, ownAccesses } from '../../shared/cloud/index.ts';
import { providerOf } from '../../shared/hosting-providers.ts';

type Kind = Pick<Hosting, 'provider'>;
const listing = ({ provider }: Kind) => providerOf(provider).listsWebsites;

/** For what they alone have. What another provider could have, too, is asked of its row. */
export const isSiteGround = ({ provider }: Kind) => provider === 'siteground';
export const isAdmTools = ({ provider }: Kind) => provider === 'adm-tools';

/** The account lists its websites, and connects them. */
export const isListedByAccount = (hosting: Kind) => listing(hosting) === 'account';
/** The pages of the account show its websites. Each is connected there, too. */
export const isListedInBrowser = (hosting: Kind) => listing(hosting) === 'browser';
/** A server whose websites are found by looking at it. */
export const isCustomServerHosting = (hosting: Kind) => listing(hosting) === 'exploration';
/** Nothing lists its websites, so a person types their addresses. */
export const addsWebsitesByAddress = (hosting: Kind) => listing(hosting) === 'person';
/** A person has its server access checked; elsewhere a connector does. */
export const verifiesServerAccessManually = (hosting: Kind) =>
  isCustomServerHosting(hosting) || addsWebsitesByAddress(hosting);

/** Its websites are known, as far as it lists them. */
export const hasHostingInventory = (hosting: Hosting) => {
  const { customDiscovery, api, sitegroundInventory } = hosting.connection;
  return Boolean(
    customDiscovery?.lastSuccess ||
      api?.connectedAt ||
      (isListedInBrowser(hosting) && sitegroundInventory?.observedAt),
  );
};

export const isAccountConnected = (hosting: Hosting) =>
  isListedByAccount(hosting) && hosting.connection.api?.connectedAt !== undefined;

/** Trellane gets into its server, whose identity somebody has confirmed. */
export const isServerReady = ({ status, connection: { ssh } }: Hosting) =>
  Boolean(ssh?.fingerprint && (ssh.verifiedAt || status === 'verified'));

/** Trellane doesn't get into its server: nothing has to be wrong with its websites. */
export const isServerRefused = (hosting: Hosting) =>
  isCustomServerHosting(hosting) && !isServerReady(hosting);

/** A person has entered its server, which has shown who it is. */
export const isServerSeen = ({ connection: { ssh } }: Pick<Hosting, 'connection'>) =>
  ssh?.fingerprint !== undefined || ssh?.pendingFingerprint !== undefined;

/** Trellane gets into it, or is about to with what a person has entered: its websites can be chosen. */
export function isHostingConnected(hosting: Hosting) {
  const { connection, status } = hosting;
  if (status === 'revoked') return false;
  if (isListedByAccount(hosting)) return isAccountConnected(hosting);
  return (
    status === 'verified' ||
    (isListedInBrowser(hosting) && isServerSeen(hosting)) ||
    Object.values(ownAccesses(connection)).some(({ verifiedAt }) => verifiedAt)
  );
}

/** Whether Trellane has got into it, and when it last did: where each website has a server of its own, into any of them. */
export function verifiedAccess(hosting: Hosting): { isVerified: boolean; at?: string | null } {
  if (isListedByAccount(hosting) && !isAccountConnected(hosting)) return { isVerified: false };
  if (!isListedInBrowser(hosting))
    return { isVerified: hosting.status === 'verified', at: hosting.verified_at };
  const { sitegroundAccess, ssh } = hosting.connection;
  const at = [...Object.values(sitegroundAccess?.servers ?? {}), ssh]
    .flatMap((access) => access?.verifiedAt ?? [])
    .toSorted()
    .at(-1);
  return at ? { isVerified: true, at } : { isVerified: false };
}

/** The person's AI looks for its websites, or is about to. */
export const isExploring = ({ connection: { customDiscovery } }: Hosting) =>
  ['queued', 'running'].includes(customDiscovery?.current?.status ?? '');

/** What a person types for an address; nothing when it leads to no website. */
export function manualWebsiteInput(hostingId: string, typed: string) {
  const text = typed.trim();
  const url = text && URL.parse(/^[a-z][a-z0-9+.-]*:\/\//i.test(text) ? text : `https://${text}`);
  if (!url || !/^https?:$/.test(url.protocol) || !url.hostname.includes('.')) return null;
  const name = url.hostname.replace(/^www\./, '');
  return { hostingId, name, url: `${url.origin}${url.pathname}` };
}
