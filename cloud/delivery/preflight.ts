import { type DeliveryMode, localRoute } from '../../shared/cloud/index.ts';
import { sourceOfWebsite, websiteSource } from '../github/index.ts';
import { Refusal } from '../http/refusal.ts';
import type { Services } from '../http/route.ts';
import { installationOf } from './separation.ts';

/**
 * Looks at the live website and at the branch that its code comes from. Changes nothing. Only work that begins on a
 * computer can't do without a repository.
 */
export async function preflight(
  services: Services,
  { siteId, userId, mode }: { siteId: string; userId: string; mode: DeliveryMode },
) {
  const website = await services.database
    .selectFrom('websites')
    .select(['url', 'kind'])
    .where('id', '=', siteId)
    .executeTakeFirstOrThrow();
  if (website.kind && website.kind !== 'wordpress')
    throw new Refusal(
      409,
      'These checks are for WordPress. Check this website by its own platform.',
      'wordpress_preflight_inapplicable',
    );
  const isNeeded = localRoute(mode) || (await sourceOfWebsite(services, siteId)) !== undefined;
  const source = isNeeded ? await websiteSource(services, siteId, userId) : null;
  const found = await installationOf(services, siteId, 'the live website').catch((error) => {
    if (error instanceof Refusal) return error;
    throw error;
  });
  return {
    source: source && {
      repository: source.name,
      branch: source.branch,
      commit: (await source.liveCommit()) ?? null,
    },
    production:
      found instanceof Refusal
        ? { reachable: false, problem: found.message }
        : { reachable: true, url: website.url, wordpress: found.wordpress, folder: found.folder },
  };
}
