import type { CopySource } from '../../shared/cloud/index.ts';
import { hashOf } from '../../shared/hash.ts';
import { settingOf } from '../actions/index.ts';
import type { Database } from '../database/index.ts';
import type { ServerPlace } from '../website-server/index.ts';

/** Whether what was copied by this binding is the website as it is now. */
export const isBoundTo = ({ binding, otherwise }: CopySource, known: string) =>
  binding === known || otherwise?.binding === known;

/**
 * What a website is copied from. Its binding lives on when the server moves to another port, and ends with its address,
 * its purpose, its folder, its account there and the server's identity: from then on it may be another website.
 */
export async function copySourceOf(
  database: Database,
  siteId: string,
  { signIn, folder }: ServerPlace,
): Promise<CopySource> {
  const { url, hosting_id, environment } = await database
    .selectFrom('websites')
    .leftJoin('site_environments', 'site_id', 'websites.id')
    .select(['url', 'hosting_id', 'environment'])
    .where('websites.id', '=', siteId)
    .executeTakeFirstOrThrow();
  const { delivery } = await settingOf(database, siteId);
  const marked = (kind: CopySource['environment']) => {
    const bound = [siteId, hosting_id, url, kind, folder, signIn.username, signIn.fingerprint];
    return { binding: hashOf(JSON.stringify(bound)), environment: kind };
  };
  const kind = environment ?? 'unclassified';
  return {
    sourceId: siteId,
    ...marked(kind),
    // Whoever chooses a workflow marks the website as live, which changes nothing about it.
    ...(kind !== 'staging' && {
      otherwise: marked(kind === 'production' ? 'unclassified' : 'production'),
    }),
    url,
    localFirst: delivery.mode === 'local-first',
    policyRevision: 1,
  };
}
