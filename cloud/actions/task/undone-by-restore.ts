import { type RawBuilder, sql } from 'kysely';
import { type Database, isSamePlace, type SiteId, transaction } from '../../database/index.ts';
import { broughtBack, broughtBackInPart } from '../../website-server/index.ts';
import type { OpenChange } from '../files/branches/index.ts';
import { changeTask } from './steps.ts';
import type { Task } from './tasks.ts';

const NOTE = 'The website was brought back to how it was before this work.';

/**
 * Whoever brings a whole website back undoes what was done there since the backup. That needs a new approval, and begins anew
 * with a backup of its own.
 */
export async function returnUndone(database: Database) {
  const restores = await broughtBack(database)
    .select(['id', 'begun_at'])
    .where('undoes_work', '=', true)
    .orderBy('begun_at')
    .execute();
  for (const { id, begun_at } of restores)
    await transaction(database, async (open) => {
      const restore = await open
        .updateTable('server_commands')
        .set({ undoes_work: false })
        .where('id', '=', id)
        .where('undoes_work', '=', true)
        .returning(['site_id', 'backup_at', 'user_id'])
        .executeTakeFirst();
      if (!restore?.site_id || !restore.backup_at) return;
      const { site_id, backup_at, user_id } = restore;
      // A worker tells first what it has seen.
      const underWay = open
        .selectFrom('task_attempts')
        .select('task_id')
        .where('ended_at', 'is', null);
      const undone = await open
        .selectFrom('tasks')
        .selectAll()
        .where('phase', '!=', 'generate')
        .where('status', '!=', 'declined')
        .where('id', 'not in', underWay)
        // What was tried on another website since is still there.
        .where(isSamePlace(sql`coalesce((live->>'siteId')::uuid, site_id)`, site_id))
        .where(hasChanged(site_id, { since: backup_at, until: begun_at }))
        // Its agent knows best how it stands.
        .where(({ not }) => not(hasRun(sql`command.id = ${id} and ${wasInHand}`)))
        .orderBy('id')
        .forUpdate()
        .execute();
      const returned = { why: 'restored', at: begun_at.toISOString() } as const;
      for (const task of undone) {
        const open_changes = changesOf(task);
        const leaving = open_changes.length ? { open_changes, declined_by: user_id } : {};
        const changes = { queued_at: null, outcome: null, returned, ...leaving };
        await changeTask(open, task, 'undone', changes, { note: NOTE });
      }
    });
}

/** All that it has in the repository. The next delivery would bring it live again, so it leaves the branches. */
function changesOf({ open_changes, delivery, created_at }: Task): OpenChange[] {
  const known = open_changes ?? [];
  const verified = (delivery?.changes ?? []).filter(({ to }) =>
    known.every((one) => one.to !== to),
  );
  return [
    ...verified.map(
      (change, at): OpenChange => ({
        ...change,
        at: new Date(+created_at + at).toISOString(),
        on: ['production'],
      }),
    ),
    ...known,
  ];
}

/** When what was done then was undone, at least in part. */
export async function undoneSince(
  open: Database,
  siteId: string,
  done: Date,
): Promise<Date | undefined> {
  const restore = await broughtBackInPart(open)
    .select('begun_at')
    .where(isSamePlace(sql.ref('server_commands.site_id'), siteId))
    .where('backup_at', '<', done)
    .where('begun_at', '>', done)
    .orderBy('begun_at', 'desc')
    .limit(1)
    .executeTakeFirst();
  return restore?.begun_at;
}

/** Its workers have run commands on the website in that time, or the reply that has carried it out. */
const hasChanged = (siteId: SiteId, { since, until }: Record<'since' | 'until', Date>) =>
  hasRun(sql`command.begun_at > ${since} and command.begun_at < ${until} and not brings_back
    and ${isSamePlace(sql.ref('command.site_id'), siteId)}`);

/** Its work was still going on when the command began. */
const wasInHand = sql`command.begun_at < coalesce(
  task_attempts.ended_at, case when tasks.status = 'in_progress' then 'infinity' else tasks.changed_at end
)`;

const hasRun = (command: RawBuilder<unknown>) =>
  sql<boolean>`exists (
    select from server_commands as command left join task_attempts on task_attempts.id = attempt_id
    where ${command} and case when attempt_id is null
        then command.chat_id = taken_up_in and command.begun_at >= taken_up_at
          and command.incident_id = tasks.incident_id
        else task_id = tasks.id and task_attempts.phase = 'execute' end
  )`;
