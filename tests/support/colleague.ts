import { EXAMPLE_ACCOUNT } from '../../cloud/seed/index.ts';
import { signInCookie, type TestCloud } from '../../cloud/test-cloud.ts';
import { documentRequests } from '../../shared/cloud/index.ts';

/** Changes a website's document from another computer. */
export async function colleagueSaves(
  { cloud }: { cloud: TestCloud },
  path: string,
  change: string | ((content: string) => string),
  website = 'Harbor Bakery',
) {
  const colleague = cloud.caller(await signInCookie(cloud.origin, EXAMPLE_ACCOUNT));
  const site = await cloud.database
    .selectFrom('websites')
    .select(['id', 'workspace_id'])
    .where('name', '=', website)
    .executeTakeFirstOrThrow();
  const place = { org: site.workspace_id, site: site.id };
  const documents = await colleague.ask(documentRequests.list, place);
  const known = documents.find((document) => document.path === path);
  if (!known) throw new Error('There is no such document.');
  const { id, title, revision } = known;
  const content = typeof change === 'string' ? change : change(known.content);
  await colleague.ask(documentRequests.save, {
    ...place,
    body: { id, revision, path, title, content },
  });
  return { orgId: place.org, siteId: place.site };
}
