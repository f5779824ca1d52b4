import { createHash } from 'node:crypto';
import { Refusal } from '../../http/refusal.ts';
import type { Services } from '../../http/route.ts';
import { sharedServerOf } from '../../website-server/index.ts';
import type { SitePlace } from './on-server.ts';

const NO_SERVER = 'This website has no verified server access. Check its saved setup.';

/** A website's place by the access that it may share, and whatever else is known to lie there. */
export async function placeOf(
  services: Services,
  siteId: string,
  options?: { evenDisabled: boolean },
): Promise<SitePlace> {
  const server = await sharedServerOf(services, siteId, options);
  if (!server) throw new Refusal(409, NO_SERVER);
  const sites = await services.database
    .selectFrom('websites')
    .innerJoin('hostings', 'hostings.id', 'hosting_id')
    .leftJoin('site_environments as environment', 'environment.site_id', 'websites.id')
    .leftJoin('website_keys as key', 'key.site_id', 'websites.id')
    .select([
      'websites.id',
      'websites.workspace_id',
      'url',
      'verification',
      'hostings.connection',
      'environment.revision',
    ])
    .select(['look_again_at', 'production_site_id', 'staging_detached_at'])
    .where('hosting_id', '=', (site) =>
      site.selectFrom('websites').select('hosting_id').where('id', '=', siteId),
    )
    .execute();
  const staging = sites.find(
    ({ production_site_id, staging_detached_at }) =>
      production_site_id === siteId && !staging_detached_at,
  )?.verification.sitePath;
  const explored = sites[0]?.connection.customDiscovery?.lastSuccess?.websites ?? [];
  const folders = [
    ...sites.filter(({ id }) => id !== siteId).map(({ verification }) => verification.sitePath),
    ...explored.map(({ sitePath }) => sitePath),
  ].filter(
    (folder): folder is string => Boolean(folder) && folder !== server.folder && folder !== staging,
  );
  const site = sites.find(({ id }) => id === siteId);
  return {
    ...server,
    neighbours: [...new Set(folders)],
    staging,
    workspaceId: site?.workspace_id ?? '',
    address: site?.url ?? '',
    revision: site?.revision ?? null,
    lookAgainAt: site?.look_again_at ?? null,
  };
}

const LONGEST = 32;

/** Tells a server's people who made the login and for which website. */
export function loginName(address: string): string {
  const host = new URL(address).hostname.toLowerCase();
  const name = host.replace(/[^a-z0-9]+/g, '-').replace(/^-|-$/g, '');
  const login = `trellane-${name}`;
  if (login.length <= LONGEST) return login;
  const digits = createHash('sha256').update(host).digest('hex').slice(0, 8);
  return `trellane-${name.slice(0, 14)}-${digits}`;
}
