import { sql } from 'kysely';
import { beginningOf } from '../../../shared/excerpt.ts';
import type { Database } from '../../database/index.ts';
import type { Task } from '../task/tasks.ts';

const MOST = 20;
const LONGEST_ORDER = 1000;

/**
 * The Actions that have changed a staging website since another one did, and that people have declined there or not approved
 * yet, the newest first. Whoever publishes that one could take their words for a correction of its own.
 */
export async function unapprovedOnStaging(
  open: Database,
  { task, siteId, since }: { task: Pick<Task, 'id' | 'site_id'>; siteId: string; since: Date },
) {
  const tried = sql`coalesce(delivery ->> 'targetSiteId', delivery ->> 'triedOn')`;
  // A conversation notes no more of it than that it is in review there.
  const bySpeaking = sql`site_id = ${task.site_id} and delivery is null and live is null and ${IN_REVIEW} > ${since}`;
  const actions = await open
    .selectFrom('tasks')
    .select(['id', 'title', 'status', 'details'])
    .select(REPORTS.as('reports'))
    .where('id', '!=', task.id)
    .where(
      sql<boolean>`(status in ('declined', 'review_staging') or delivery ->> 'stage' = 'staging')`,
    )
    .where(
      sql<boolean>`(${bySpeaking} or ${tried} = ${siteId} and delivery -> 'isRemoval' is null
        and live ->> 'state' != 'nothing' and (live ->> 'at')::timestamptz > ${since})`,
    )
    .orderBy(sql`coalesce((live ->> 'at')::timestamptz, ${IN_REVIEW})`, 'desc')
    .limit(MOST)
    .execute();
  return actions.map((action) => ({
    ...action,
    details: beginningOf(action.details, LONGEST_ORDER),
  }));
}

const IN_REVIEW = sql`(
  select max(created_at) from task_events
  where task_id = tasks.id and details -> 'current' ->> 'status' = 'review_staging'
)`;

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
