import { sql } from 'kysely';
import { CLOSED } from '../../shared/cloud/index.ts';
import { beginningOf } from '../../shared/excerpt.ts';
import type { Database } from '../database/index.ts';
import type { Task } from './tasks.ts';

const MOST = 50;
const LONGEST = 200;
/** What was done longer ago tells nothing of what is found today. */
const RECENT = sql<Date>`now() - interval '60 days'`;

/** When people have declined it. What gave way to another Action nobody has decided about. */
export const declinedAt = sql<Date | null>`(case when tasks.status = 'declined' then (
  select max(created_at) from task_events
  where task_id = tasks.id and details->'current'->>'status' = 'declined'
    and details->'previous'->>'status' is distinct from 'declined'
    and (kind <> 'decline' or details->'note' is null)
) end)`;

/** By this all Actions about the same thing are known, in whatever words they were found. */
export const thingOf = ({ id, about }: Pick<Task, 'id' | 'about'>): string => about ?? id;

/**
 * What a look at the website goes by, the newest first: what is on its list, and what people have declined or was done. Of
 * closed Actions about the same thing the last one counts.
 */
export async function earlierActions(database: Database, siteId: string) {
  const actions = database
    .selectFrom('tasks')
    .select(['id', 'about', 'title', 'status', 'error', 'details'])
    .where('site_id', '=', siteId)
    .where('phase', '!=', 'generate')
    .orderBy('created_at', 'desc');
  const open = await actions.where('status', 'not in', CLOSED).limit(MOST).execute();
  const closed = await actions
    .where(({ or, and, eb }) =>
      or([
        eb(declinedAt, 'is not', null),
        and([eb('status', '=', 'complete'), eb('changed_at', '>', RECENT)]),
      ]),
    )
    .limit(3 * MOST)
    .execute();
  const things = new Set(open.map(thingOf));
  const last = closed.filter(
    (action) => !things.has(thingOf(action)) && things.add(thingOf(action)),
  );
  return [
    ...open.map(({ about: _, error, details, ...action }) => ({
      ...action,
      ...(error && { error: beginningOf(error, LONGEST) }),
      details: beginningOf(details, LONGEST),
    })),
    ...last.slice(0, MOST).map(({ id, title, status }) => ({ id, title, status })),
  ];
}
