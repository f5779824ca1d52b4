import { sql } from 'kysely';
import type { AnswerOf, actionRequests } from '../../../shared/cloud/index.ts';
import type { Database } from '../../database/index.ts';
import { computersOf } from './computers.ts';

/** Whoever has not been there for longer works with another computer by now. */
const IN_USE = 30 * 24 * 60 * 60_000;

/** What the computers of a person lack for the Actions that they approve. */
export async function lacksFor(
  database: Database,
  { workspaceId, userId, siteIds }: { workspaceId: string; userId: string; siteIds: string[] },
): Promise<AnswerOf<typeof actionRequests.beforehand>> {
  const own = (await computersOf(database, workspaceId)).filter(
    ({ user_id, seen_at }) => user_id === userId && Date.now() - +seen_at < IN_USE,
  );
  const local = siteIds.length
    ? await database
        .selectFrom('workflow_settings')
        .select('site_id')
        .where('site_id', 'in', siteIds)
        .where(sql<string>`delivery->>'mode'`, 'like', 'local-%')
        .where(({ not, exists, selectFrom }) =>
          not(
            exists(
              selectFrom('workflow_setups')
                .select('workflow_setups.id')
                .whereRef('workflow_setups.site_id', '=', 'workflow_settings.site_id')
                .where('user_id', '=', userId)
                .where('state', '=', 'active')
                .where(sql<string>`target->>'mode'`, 'like', 'local-%'),
            ),
          ),
        )
        .execute()
    : [];
  return {
    withoutBackup: own.filter(({ keeps_copies }) => !keeps_copies).map(({ name }) => name),
    withoutCopy: local.map(({ site_id }) => site_id),
  };
}
