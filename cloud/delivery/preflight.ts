import { websiteSource } from '../github/index.ts';
import { Refusal } from '../http/refusal.ts';
import type { Services } from '../http/route.ts';
import { installationOf } from './separation.ts';

/** Looks at the live website and at the branch that its code comes from. Changes nothing. */
export async function preflight(services: Services, siteId: string, userId: string) {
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
  const { name, branch, repository } = await websiteSource(services, siteId, userId);
  const commit = (await repository.headOf(branch)) ?? null;
  const found = await installationOf(services, siteId, 'the live website').catch((error) => {
    if (error instanceof Refusal) return error;
    throw error;
  });
  return {
    source: { repository: name, branch, commit },
    production:
      found instanceof Refusal
        ? { reachable: false, problem: found.message }
        : { reachable: true, url: website.url, wordpress: found.wordpress, folder: found.folder },
  };
}
