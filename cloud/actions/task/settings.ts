import { type Delivery, stagingRoute } from '../../../shared/cloud/index.ts';
import { type Database, transaction } from '../../database/index.ts';
import { changedElsewhere } from '../../http/refusal.ts';
import { settingOf } from './tasks.ts';

/** Whether what agents suggest for a website runs by itself. What is queued already goes on either way. */
export const setExecution = (
  database: Database,
  siteId: string,
  { execute, revision }: { execute: boolean; revision: number },
) =>
  transaction(database, async (open) => {
    const known = await settingOf(open, siteId);
    if (known.revision !== revision) throw changedElsewhere('setting');
    const changed = { execute, revision: revision + 1 };
    await open
      .insertInto('workflow_settings')
      .values({ site_id: siteId, ...changed })
      .onConflict((conflict) => conflict.column('site_id').doUpdateSet(changed))
      .execute();
  });

/** Whether what agents and skills find is carried out on the live website at once, as where nobody has changed anything. */
export const runsLive = ({
  execute,
  delivery,
}: {
  execute: boolean | null;
  delivery: Delivery | null;
}) => execute !== false && !stagingRoute(delivery?.mode);
