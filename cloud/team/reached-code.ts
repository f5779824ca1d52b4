import { sql } from 'kysely';
import type { Database } from '../database/index.ts';

/**
 * The repositories of a workspace's websites that a person reaches without the workspace, and so also after they were
 * removed from it: their own, and those that they were let into. What GitHub allows is known as it was last seen.
 */
export async function codeReachedAnyway(
  database: Database,
  { workspaceId, userId }: { workspaceId: string; userId: string },
): Promise<string[]> {
  const found = await database
    .selectFrom('website_repositories as bound')
    .innerJoin('websites', 'websites.id', 'bound.site_id')
    .select(['bound.owner', 'bound.name'])
    .distinct()
    .where('websites.workspace_id', '=', workspaceId)
    .where(({ or, and, eb, exists, selectFrom }) =>
      or([
        and([
          eb('github_id', 'is not', null),
          exists(
            selectFrom('current_repository_access as seen')
              .select('seen.site_id')
              .whereRef('seen.site_id', '=', 'bound.site_id')
              .where('seen.user_id', '=', userId)
              .where('seen.state', '=', 'verified'),
          ),
        ]),
        and([
          eb('github_id', 'is', null),
          exists(
            selectFrom('github_repositories as kept')
              .innerJoin('github_accounts as account', 'account.login', 'kept.owner')
              .leftJoin('github_collaborators as other', (join) =>
                join
                  .onRef('other.owner', '=', 'kept.owner')
                  .onRef('other.name', '=', 'kept.name')
                  .on('other.user_id', '=', userId),
              )
              .select('kept.name')
              .where('kept.owner', '=', sql<string>`lower(bound.owner)`)
              .where('kept.name', '=', sql<string>`lower(bound.name)`)
              .where((one) =>
                one.or([
                  one('other.user_id', 'is not', null),
                  one.and([
                    one('account.user_id', '=', userId),
                    one('kept.workspace_id', 'is', null),
                  ]),
                ]),
              ),
          ),
        ]),
      ]),
    )
    .execute();
  return found.map(({ owner, name }) => `${owner}/${name}`).sort();
}
