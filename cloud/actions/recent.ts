import { sql } from 'kysely';
import { type ActionStatus, CLOSED, type Earlier } from '../../shared/cloud/index.ts';
import { hashOf } from '../../shared/hash.ts';
import type { Database } from '../database/index.ts';
import type { Sendable } from '../http/route.ts';
import { IS_LOOK_UNDER_WAY } from './computers/schedule-runs.ts';
import { RESTORED } from './decisions/after-restore.ts';
import { listed, listRecord } from './task/tasks.ts';

const PAGE = 100;
/** Longer than the transaction of any change. What was changed within it is told again. */
const OVERLAP = 60_000;

interface Place {
  workspaceId: string;
  /** Those that the person sees. */
  siteIds: readonly string[];
}

/** All open Actions with the latest closed ones, or what has changed of any since an earlier answer. */
export async function recentTasks(
  database: Database,
  place: Place & { since?: string | undefined },
) {
  const { workspaceId, siteIds, since = '' } = place;
  const { now, restored } = await database
    .selectNoFrom(({ selectFrom }) => [
      sql<Date>`now()`.as('now'),
      selectFrom('service_settings').select('value').where('name', '=', RESTORED).as('restored'),
    ])
    .executeTakeFirstOrThrow();
  const mark = hashOf(JSON.stringify([restored, siteIds.toSorted()])).slice(0, 16);
  const until = `${now.toISOString()} ${mark}`;
  const [time = '', known] = since.split(' ');
  const from = new Date(Date.parse(time) - OVERLAP);
  const all = listed(database, siteIds).where('workspace_id', '=', workspaceId);
  // What is gone does not count as changed: whoever sees other websites than before reads all of it anew.
  if (known === mark && from < now) {
    // Also a look at a website that has had its answer: whoever knows it takes it off the list by that.
    const changed = await all.where('changed_at', '>', from).execute();
    const counts = changed.length ? await countsOf(database, place) : undefined;
    return {
      tasks: changed.map(listRecord),
      recent: { until, isWhole: false, ...(counts && { counts }) },
    };
  }
  const open = await all.where('is_listed', '=', true).where('status', 'not in', CLOSED).execute();
  const looks = await all.where(IS_LOOK_UNDER_WAY).execute();
  const closed = await closedTasks(database, place);
  const { earlier } = closed;
  const counts = await countsOf(database, place);
  return {
    tasks: [...[...looks, ...open].map(listRecord), ...closed.tasks],
    recent: { until, isWhole: true, counts, ...(earlier && { earlier }) },
  };
}

/** A page of closed Actions, the latest first. */
export async function closedTasks(
  database: Database,
  page: Place & { status?: (typeof CLOSED)[number] | undefined; before?: string | undefined },
) {
  const { workspaceId, siteIds, status, before } = page;
  let closed = listed(database, siteIds)
    .where('workspace_id', '=', workspaceId)
    .where('is_listed', '=', true)
    .where('status', 'in', status ? [status] : CLOSED)
    .limit(PAGE + 1);
  if (before)
    closed = closed.where(
      sql<boolean>`exists (select from tasks as last where last.id = ${before}
        and (tasks.created_at < last.created_at
          or tasks.created_at = last.created_at and tasks.id > last.id))`,
    );
  const found = await closed.execute();
  const tasks = found.slice(0, PAGE);
  const last = found.length > PAGE ? tasks.at(-1) : undefined;
  const earlier: Sendable<Earlier> | undefined = last && {
    id: last.id,
    created_at: last.created_at,
  };
  return { tasks: tasks.map(listRecord), ...(earlier && { earlier }) };
}

async function countsOf(database: Database, { workspaceId, siteIds }: Place) {
  const counted = await database
    .selectFrom('tasks')
    .select(({ fn }) => ['status', fn.countAll<number>().as('count')])
    .where('workspace_id', '=', workspaceId)
    .where('site_id', 'in', siteIds)
    .where('is_listed', '=', true)
    .groupBy('status')
    .execute();
  return Object.fromEntries(counted.map(({ status, count }) => [status, count])) as Partial<
    Record<ActionStatus, number>
  >;
}
