import { type Expression, sql } from 'kysely';
import type { Database } from '../../database/index.ts';
import type { Repository } from '../../github/index.ts';
import { pathsOf } from '../artifact.ts';
import { type Task, wasOn } from '../tasks.ts';
import type { ActionsChange } from './changes.ts';
import { takenOff } from './website-branches.ts';

interface Deliveries {
  taskId: string;
  siteId: string;
  since: Date | Expression<Date | null>;
}

/** Whoever has only asked something, and run nothing there, has brought nothing. */
const hasBrought = sql<boolean>`(
  exists (select from server_commands where attempt_id = other.id)
  or coalesce((
    select kind not in ('waiting_for_user', 'impossible') from task_events
    where task_id = other.task_id and created_at >= other.ended_at
    order by position limit 1
  ), true)
)`;

/** What other Actions have brought to a website since, each with the commit that its files are of, oldest first. */
export const broughtByOthers = (database: Database, { taskId, siteId, since }: Deliveries) =>
  database
    .selectFrom('task_attempts as other')
    .innerJoin('tasks', 'tasks.id', 'other.task_id')
    .select(['tasks.delivery', 'other.source'])
    .where('other.site_id', '=', siteId)
    .where('other.phase', '=', 'execute')
    .where('other.delivered', '=', true)
    .where('other.task_id', '!=', taskId)
    .where('other.ended_at', '>', since)
    .where(hasBrought)
    .orderBy('other.ended_at');

interface Standing {
  task: Pick<Task, 'id' | 'site_id' | 'delivery' | 'live' | 'created_at'>;
  /** Its own, oldest first. */
  changes: readonly ActionsChange[];
  siteId: string;
}

/** Whether a website has some of an Action's changes: by its own work, or with a later delivery of the same files. */
export async function standsOn(
  database: Database,
  repository: Repository,
  { task, changes, siteId }: Standing,
): Promise<boolean> {
  const { id, delivery, live, created_at } = task;
  const isThere = wasOn(task, siteId);
  const brought = await database
    .selectFrom('task_attempts')
    .select(({ fn }) => fn.max('ended_at').as('at'))
    .where('task_id', '=', id)
    .where('site_id', '=', siteId)
    .where('phase', '=', 'execute')
    .where('delivered', '=', true)
    .executeTakeFirst();
  const since = new Date(
    Math.max(
      +created_at,
      +(brought?.at ?? 0),
      live?.siteId === siteId && isThere ? +new Date(live.at) : 0,
    ),
  );
  const others = await broughtByOthers(database, { taskId: id, siteId, since }).execute();
  const paths = pathsOf(delivery);
  const latest = others.findLast((other) =>
    pathsOf(other.delivery).some((path) => paths.includes(path)),
  );
  if (!latest) return isThere || delivery?.triedOn === siteId;
  const { revision = '' } = latest.source ?? latest.delivery?.artifact ?? {};
  const commits = [revision, ...changes.flatMap(({ from, to }) => [from, to])];
  for (const commit of commits) if (!(await repository.has(commit))) return false;
  return (await takenOff(repository, revision, changes)).state !== revision;
}
