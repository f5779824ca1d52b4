import type { WebsiteCandidate } from '../../shared/cloud/index.ts';
import { addressIdentity } from '../../shared/website-address.ts';
import type { Database } from '../database/index.ts';
import { Refusal } from '../http/refusal.ts';

export const AMBIGUOUS = 'Multiple websites match this address.';
const OTHER_FOLDER =
  'This website is saved with another folder. Check its connection in the hosting’s settings.';
export const DISABLED = 'This website is disabled. Restore it in its settings to go on.';

/**
 * The record that a found website already has in the workspace, if any: bound to it before, or with its address. What
 * could be meant in several ways is refused.
 */
export async function knownWebsite(
  open: Database,
  hostingId: string,
  found: WebsiteCandidate,
  all: readonly WebsiteCandidate[],
) {
  const sites = await open
    .selectFrom('websites')
    .leftJoin('site_environments', 'site_id', 'websites.id')
    .select(['websites.id', 'url', 'status', 'connection', 'server_id'])
    .where('hosting_id', '=', hostingId)
    .execute();
  const isBound = ({ connection }: (typeof sites)[number]) =>
    connection.customWebsiteId === found.id;
  const names = ({ aliases }: WebsiteCandidate, url: string) =>
    new URL(url).pathname === '/' && aliases.includes(new URL(url).hostname);
  const [site, ...others] = sites.filter(
    (site) =>
      (site.server_id ?? hostingId) === found.serverId && (isBound(site) || names(found, site.url)),
  );
  if (!site) return undefined;
  const isClear = isBound(site) || all.filter((one) => names(one, site.url)).length === 1;
  if (others.length || !isClear) throw new Refusal(409, AMBIGUOUS);
  if (site.status === 'disabled') throw new Refusal(409, DISABLED);
  const { sitePath } = site.connection;
  if (sitePath && sitePath !== found.sitePath) throw new Refusal(409, OTHER_FOLDER);
  return site;
}

/** The record that an address already has on the hosting. Whoever adds a website holds the hosting until then. */
export async function websiteAt(open: Database, hostingId: string, url: string) {
  const sites = await open
    .selectFrom('websites')
    .select(['id', 'url', 'status'])
    .where('hosting_id', '=', hostingId)
    .execute();
  const [site, ...others] = sites.filter(
    (known) => addressIdentity(known.url) === addressIdentity(url),
  );
  if (others.length) throw new Refusal(409, AMBIGUOUS);
  if (site?.status === 'disabled') throw new Refusal(409, DISABLED);
  return site && { id: site.id };
}
