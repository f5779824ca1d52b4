import {
  type Hosting,
  type HostingProvider,
  hostingProviderNames,
} from '../../shared/cloud/index.ts';

export { hostingProviderNames };

type Kind = Pick<Hosting, 'provider'>;
const CUSTOM: readonly HostingProvider[] = ['manual', 'hetzner', 'cloudways'];
const GODADDY: readonly HostingProvider[] = ['godaddy', 'godaddy-managed', 'godaddy-cpanel'];

/** A server whose websites are found by looking at it. */
export const isCustomServerHosting = ({ provider }: Kind) => CUSTOM.includes(provider);
export const isGoDaddy = ({ provider }: Kind) => GODADDY.includes(provider);
/** A person has its server access checked; elsewhere a connector does. */
export const verifiesServerAccessManually = (hosting: Kind) =>
  isCustomServerHosting(hosting) || isGoDaddy(hosting);
/** Nothing lists its websites, so a person types their addresses. */
export const addsWebsitesByAddress = isGoDaddy;

/** Its websites are known, as far as it lists them. */
export const hasHostingInventory = ({ provider, connection }: Hosting) =>
  Boolean(
    connection.customDiscovery?.lastSuccess ||
      connection.api?.connectedAt ||
      (provider === 'siteground' && connection.sitegroundInventory?.observedAt),
  );

/** ADM Tools lists its websites, and connects them. */
export const isAdmAuthorized = ({ provider, connection }: Hosting) =>
  provider === 'adm-tools' && connection.api !== undefined;

/** Trellane gets into its server, whose identity somebody has confirmed. */
export const isServerReady = ({ status, connection: { ssh } }: Hosting) =>
  Boolean(ssh?.fingerprint && (ssh.verifiedAt || status === 'verified'));

/** When Trellane has got into the servers of a SiteGround account: into each website's own, or into one set up by hand. */
export const siteGroundChecks = ({ connection: { sitegroundAccess, ssh } }: Hosting) =>
  [...Object.values(sitegroundAccess?.servers ?? {}), ssh].flatMap(
    (access) => access?.verifiedAt ?? [],
  );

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
