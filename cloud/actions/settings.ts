import { type Delivery, stagingRoute } from '../../shared/cloud/index.ts';
import { type Database, transaction } from '../database/index.ts';
import { changedElsewhere } from '../http/refusal.ts';
import { steeringEach, wordsOfSaved } from '../rights/index.ts';
import { settingOf } from './tasks.ts';

/** Whether what agents suggest for a website runs by itself. What is queued already goes on either way. */
export const setExecution = (
  database: Database,
  { userId, ...place }: { workspaceId: string; siteId: string; userId: string },
  { execute, revision }: { execute: boolean; revision: number },
) =>
  transaction(database, async (open) => {
    const { siteId } = place;
    const known = await settingOf(open, siteId);
    if (known.revision !== revision) throw changedElsewhere('setting');
    const execute_by = await wordsOfSaved(open, place, { userId, former: null, isSame: false });
    const changed = { execute, execute_by, revision: revision + 1 };
    await open
      .insertInto('workflow_settings')
      .values({ site_id: siteId, ...changed })
      .onConflict((conflict) => conflict.column('site_id').doUpdateSet(changed))
      .execute();
  });

/**
 * What websites have chosen, as it holds on this person's computers: nothing runs by itself there that only somebody allows
 * whom these don't follow.
 */
export async function settingsFor(
  database: Database,
  { workspaceId, userId, siteIds }: { workspaceId: string; userId: string; siteIds: string[] },
) {
  const settings = await database
    .selectFrom('workflow_settings')
    .selectAll()
    .where('site_id', 'in', siteIds)
    .execute();
  const followed = await steeringEach(
    database,
    settings.map(({ site_id }) => ({ workspaceId, siteId: site_id, workerId: userId })),
    settings.map(({ execute_by }) => execute_by),
  );
  return settings.map(({ execute, execute_by, ...setting }, at) => ({
    ...setting,
    execute: execute && (execute_by === null || followed[at]?.has(execute_by) === true),
  }));
}

export async function isAutoRun(
  database: Database,
  { siteId, ...person }: { workspaceId: string; userId: string; siteId: string },
): Promise<boolean> {
  const [setting] = await settingsFor(database, { ...person, siteIds: [siteId] });
  return setting?.execute ?? true;
}

/** Whether what agents and skills find is carried out on the live website at once, as where nobody has changed anything. */
export const runsLive = ({
  execute,
  delivery,
}: {
  execute: boolean | null;
  delivery: Delivery | null;
}) => execute !== false && !stagingRoute(delivery?.mode);
