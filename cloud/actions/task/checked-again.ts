import { sql } from 'kysely';
import type { Store } from '../../github/index.ts';
import type { Services } from '../../http/route.ts';
import { HOMEPAGE, isAnswering } from './homepage.ts';
import type { Task } from './tasks.ts';

/**
 * What was done on the live website, and whose check met it while it was away, once it answers again. After each work that is
 * made again by itself once.
 */
export async function uncheckedWork(
  services: Store & Pick<Services, 'servers'>,
  siteId: string,
): Promise<Task[]> {
  const unchecked = await services.database
    .selectFrom('tasks')
    .selectAll()
    .where('site_id', '=', siteId)
    .where('phase', '!=', 'generate')
    .where('status', 'in', ['in_progress', 'impossible'])
    .where('waiting', '=', false)
    .where('error', 'is not', null)
    .where('queued_at', 'is not', null)
    .where('outcome', 'is not', null)
    .where(sql<boolean>`live->>'siteId' = site_id::text and live->>'state' = 'all'`)
    .where(({ or, eb }) => or([eb('phase', '=', 'qa'), eb('error', 'like', `%${HOMEPAGE}.`)]))
    .where(
      sql<boolean>`not exists (
        select from task_events
        where task_id = tasks.id and kind = 'retry' and behind = 'Auto-run' and position > (
          select max(position) from task_events as work
          where work.task_id = tasks.id and work.kind = 'implemented'
        )
      )`,
    )
    .execute();
  return unchecked.length && (await isAnswering(services, siteId)) ? unchecked : [];
}
