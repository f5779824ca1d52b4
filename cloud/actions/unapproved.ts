import { sql } from 'kysely';
import { beginningOf } from '../../shared/excerpt.ts';
import type { Database } from '../database/index.ts';

const MOST = 20;
const LONGEST_ORDER = 1000;

/**
 * The Actions that have changed a staging website since another one did, and that people have declined there or not approved
 * yet, the newest first. Whoever publishes that one could take their words for a correction of its own.
 */
export async function unapprovedOnStaging(
  open: Database,
  { taskId, siteId, since }: Record<'taskId' | 'siteId', string> & { since: Date },
) {
  const tried = sql`coalesce(delivery ->> 'targetSiteId', delivery ->> 'triedOn')`;
  const actions = await open
    .selectFrom('tasks')
    .select(['id', 'title', 'status', 'details'])
    .select(REPORTS.as('reports'))
    .where('id', '!=', taskId)
    .where(sql<boolean>`${tried} = ${siteId} and delivery -> 'isRemoval' is null`)
    .where(sql<boolean>`(status = 'declined' or delivery ->> 'stage' = 'staging')`)
    .where(sql<boolean>`live ->> 'state' != 'nothing' and (live ->> 'at')::timestamptz > ${since}`)
    .orderBy(sql`live ->> 'at'`, 'desc')
    .limit(MOST)
    .execute();
  return actions.map((action) => ({
    ...action,
    details: beginningOf(action.details, LONGEST_ORDER),
  }));
}

/** Since it was last live as people wanted it: what it had brought by then was approved. */
const REPORTS = sql<string[]>`(
  select coalesce(json_agg(details ->> 'note' order by position), '[]') from task_events
  where task_id = tasks.id and kind in ('implemented', 'progress') and details ->> 'note' is not null
    and position > coalesce((
      select max(position) from task_events as done
      where done.task_id = tasks.id
        and done.details -> 'current' ->> 'status' in ('ready_for_review', 'complete')
    ), 0)
)`;
