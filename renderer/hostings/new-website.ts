import {
  type AnswerOf,
  type Hosting,
  type InputOf,
  type WorkspaceSnapshot,
  websiteRequests,
} from '../../shared/cloud/index.ts';
import { ask } from '../cloud/index.ts';
import { t } from '../language/index.ts';
import { notConnected } from '../websites/index.ts';
import { addWebsiteChoices, type InventoryWebsite } from './inventory.ts';
import { isCustomServerHosting, isListedInBrowser, isServerSeen, isSiteGround } from './kinds.ts';

/** What a person has chosen and typed for a new website. */
export interface WebsiteDraft {
  hostingId?: string;
  /** One that was found on the hosting. */
  found?: string;
  url?: string;
  sitePath?: string;
  /** The identity that the person has checked, which says nothing about another server's. */
  trusted?: string;
}

type ListedWebsite = NonNullable<Hosting['connection']['api']>['websites'][number];

/** How a hosting's websites are added: from those that were found or are listed there, by address and folder, or not yet. */
export type WebsiteSource =
  | { kind: 'found'; ready: InventoryWebsite[]; needsServer: InventoryWebsite[] }
  | { kind: 'listed'; websites: ListedWebsite[] }
  | { kind: 'by-hand' }
  | { kind: 'none' };

export function websiteSource(hosting: Hosting, data: WorkspaceSnapshot): WebsiteSource {
  const { sitegroundInventory, customDiscovery } = hosting.connection;
  const isExplored = isCustomServerHosting(hosting) && customDiscovery?.lastSuccess;
  if (isExplored || (isListedInBrowser(hosting) && sitegroundInventory)) {
    const found = addWebsiteChoices(hosting, data);
    // A guided run may have listed them and stopped, and the person gone on by hand.
    const isByHand = isSiteGround(hosting) && isServerSeen(hosting) && !found.ready.length;
    return isByHand ? { kind: 'by-hand' } : { kind: 'found', ...found };
  }
  if (isSiteGround(hosting)) return { kind: 'by-hand' };
  const websites = listedWebsites(hosting, data);
  return websites.length ? { kind: 'listed', websites } : { kind: 'none' };
}

const withoutWww = (host: string | undefined) => host?.replace(/^www\./, '');

/** What the provider lists, without those that the workspace works on already. */
function listedWebsites({ connection }: Hosting, data: WorkspaceSnapshot): ListedWebsite[] {
  const verified = data.sites.filter(({ status }) => status === 'verified');
  const known = new Set(verified.map(({ url }) => withoutWww(URL.parse(url)?.hostname)));
  return (connection.api?.websites ?? []).filter(
    ({ hostname }) => !known.has(withoutWww(hostname)),
  );
}

/** The person's choice, or the first. */
export const chosenListed = (websites: readonly ListedWebsite[], chosen: string | undefined) =>
  websites.find(({ id }) => id === chosen) ?? websites[0];

/** By which a found website is chosen. */
export const choiceOf = ({ browserTarget, customWebsiteId }: InventoryWebsite) =>
  browserTarget ?? customWebsiteId ?? '';

/** Where SiteGround keeps the WordPress of an address. */
export function suggestedFolder(address: string): string {
  const url = URL.parse(address);
  if (!url) return '';
  const host = url.hostname.replace(/^www\./, '');
  return `/home/customer/www/${host}/public_html${url.pathname.replace(/\/+$/, '')}`;
}

type NewWebsite = InputOf<typeof websiteRequests.create>['body'];

/** Adds the website and answers its id, or fails with a sentence. */
export async function addWebsite(
  org: string,
  hosting: Hosting,
  { found, url = '', sitePath = '', trusted }: WebsiteDraft,
  data: WorkspaceSnapshot,
  newPassword?: boolean,
): Promise<string> {
  const hostingId = hosting.id;
  const source = websiteSource(hosting, data);
  if (source.kind === 'found') {
    const choice = source.ready.find((website) => choiceOf(website) === found);
    if (choice?.customWebsiteId)
      return create(
        org,
        { hostingId, customWebsiteId: choice.customWebsiteId },
        t('websites.AddWebsiteTheWebsiteCouldNotBeVerified'),
      );
    if (choice?.browserTarget) {
      if (!window.trellane)
        throw new Error(t('websites.HostingInventoryOpenTheDesktopAppToConnect'));
      return addSiteGroundWebsite(org, hosting, choice.browserTarget, data);
    }
    throw new Error(t('websites.AddWebsiteChooseADiscoveredWebsiteFromThis'));
  }
  if (source.kind === 'listed') {
    const discoveredWebsiteId = chosenListed(source.websites, found)?.id ?? '';
    return create(org, { hostingId, discoveredWebsiteId, ...(newPassword && { newPassword }) });
  }
  const { fingerprint, pendingFingerprint } = hosting.connection.ssh ?? {};
  const shown = fingerprint ?? pendingFingerprint;
  return create(org, {
    provider: 'siteground',
    hostingId,
    name: new URL(url).hostname,
    url,
    sitePath,
    fingerprint: shown ?? null,
    trustServer: fingerprint !== undefined || (shown !== undefined && trusted === shown),
  });
}

/** Adds a SiteGround website by its host name, on the one server that lets Trellane in; or answers its record. */
export async function addSiteGroundWebsite(
  org: string,
  { id: hostingId, connection }: Hosting,
  target: string,
  { sites, hosting_servers }: Pick<WorkspaceSnapshot, 'sites' | 'hosting_servers'>,
): Promise<string> {
  const known = sites.filter(
    ({ hosting_id, url }) => hosting_id === hostingId && URL.parse(url)?.hostname === target,
  );
  if (known.length > 1) throw new Error(t('common.clientMultipleWebsitesMatchThisAddress'));
  const servers = Object.entries(connection.sitegroundAccess?.servers ?? {}).filter(
    ([id, { verifiedAt }]) =>
      verifiedAt && hosting_servers.some((one) => one.id === id && one.name === `ssh.${target}`),
  );
  const [server] = servers;
  if (!server || servers.length > 1)
    throw new Error(t('common.clientEstablishServerAccessInHostingsFirst'));
  const [site] = known;
  if (site) return site.id;
  return create(org, { hostingId, serverId: server[0], name: target, url: `https://${target}` });
}

export async function create(
  org: string,
  body: NewWebsite,
  otherwise = t('websites.AddWebsiteTheWebsiteCouldNotBeConnected'),
) {
  const answer: AnswerOf<typeof websiteRequests.create> = await ask(websiteRequests.create, {
    org,
    body,
  });
  if (answer.ok) return answer.id;
  throw notConnected(answer, otherwise);
}
