import { sql } from 'kysely';
import { type Database, isSamePlace } from '../database/index.ts';
import { runningCommands, touching } from './record.ts';

export const ACCESS_ENDED =
  'This access to the website has ended. Start the work again to renew it.';

/** Its holder goes on for eight minutes without a renewal, so the access has to last longer. */
const LEASE = 15 * 60_000;

/** An access that was last renewed before has expired. */
export const leaseStart = () => new Date(Date.now() - LEASE);

/** Accesses to websites that are still renewed. */
export const liveAccesses = (database: Database) =>
  database.selectFrom('project_runs').selectAll().where('renewed_at', '>', leaseStart());

/** Whoever works renews it every minute. */
const RENEWED = 2 * 60_000;

/** Whoever was last heard of before is not there at this moment. */
export const presentSince = () => new Date(Date.now() - RENEWED);

/** Those whose holders are there at this moment. */
export const presentAccesses = (database: Database) =>
  liveAccesses(database).where('renewed_at', '>', presentSince());

/**
 * Who else is at work on a website, in words for the agent that asks: with an access, or by a command that runs on without
 * its computer or by the login of the hosting. Nobody reads the names of another workspace.
 */
export async function othersAtWork(database: Database, run: string): Promise<string[]> {
  const own = await database
    .selectFrom('project_runs')
    .select(['site_id', 'chat_id', 'incident_id', 'workspace_id'])
    .where('project_runs.id', '=', run)
    .executeTakeFirstOrThrow();
  const holders = await presentAccesses(database)
    .innerJoin('users', 'users.id', 'project_runs.user_id')
    .leftJoin('task_attempts', 'run_id', 'project_runs.id')
    .clearSelect()
    .select(['users.name', 'task_id', 'project_runs.chat_id', 'project_runs.workspace_id'])
    .where(isSamePlace(sql.ref('project_runs.site_id'), own.site_id))
    .where('project_runs.id', '!=', run)
    .where(({ or, eb }) =>
      or([
        eb('project_runs.chat_id', 'is', null),
        eb('project_runs.chat_id', 'is distinct from', own.chat_id),
        // Somebody else's reply there, or a second computer's.
        eb('project_runs.incident_id', 'is distinct from', own.incident_id),
      ]),
    )
    .execute();
  // Before an Action works there, it makes a backup, into which nothing else may run.
  const preparing = await database
    .selectFrom('task_attempts')
    .innerJoin('tasks', 'tasks.id', 'task_id')
    .innerJoin('users', 'users.id', 'task_attempts.user_id')
    .select(['users.name', 'tasks.workspace_id'])
    .where(isSamePlace(sql.ref('task_attempts.site_id'), own.site_id))
    .where('task_attempts.phase', 'in', ['execute', 'prepare'])
    .where('ended_at', 'is', null)
    .where('run_id', 'is', null)
    // Whoever sleeps over it has to make another backup.
    .where('seen_at', '>', leaseStart())
    .execute();
  const commands = await runningCommands(database)
    .innerJoin('users', 'users.id', 'server_commands.user_id')
    .select(['users.name', 'server_commands.workspace_id'])
    .where(touching(own.site_id))
    // Another restore waits for the end of the first one by itself.
    .where('brings_back', '=', false)
    .where(({ or, and, eb }) =>
      or([
        eb('left_at', 'is not', null),
        and([eb('run_id', 'is', null), eb('incident_id', 'is distinct from', own.incident_id)]),
      ]),
    )
    .where('run_id', 'is distinct from', run)
    .execute();
  // An AI reads it, and whoever works there may call an Action what they like.
  const names = [
    ...holders.map(({ name, task_id, chat_id, workspace_id }) => ({
      workspace_id,
      text: `${name} in ${task_id ? 'an Action' : chat_id ? 'a conversation' : 'a terminal'}`,
    })),
    ...preparing.map(({ name, workspace_id }) => ({
      workspace_id,
      text: `${name} in an Action`,
    })),
    ...commands.map(({ name, workspace_id }) => ({
      workspace_id,
      text: `a command of ${name} that still runs`,
    })),
  ].map(({ workspace_id, text }) =>
    workspace_id === own.workspace_id ? text : 'somebody of another workspace',
  );
  return [...new Set(names)];
}

/** The person's own access to a website. */
export const liveAccess = (database: Database, id: string, userId: string) =>
  liveAccesses(database).where('id', '=', id).where('user_id', '=', userId).executeTakeFirst();

/** So long a computer may sleep and go on where it was. */
export const LONGEST_SLEEP = 24 * 60 * 60_000;

/** The same for its holder, who has it again though it has expired. Their rights have to be looked at anew. */
export const renewedAccess = (database: Database, id: string, userId: string) =>
  database
    .updateTable('project_runs')
    .set({ renewed_at: new Date() })
    .where('id', '=', id)
    .where('user_id', '=', userId)
    .where('renewed_at', '>', new Date(Date.now() - LONGEST_SLEEP))
    .returningAll()
    .executeTakeFirst();

/** Work that ended without a word leaves its access behind. */
export const endExpiredAccesses = (database: Database) =>
  database
    .deleteFrom('project_runs')
    .where('renewed_at', '<=', new Date(Date.now() - LONGEST_SLEEP))
    .execute();

/** An attempt that only looks at its website keeps its access for as long as it gives signs of life. */
export const renewAccessOfTask = (
  database: Database,
  { taskId, userId }: { taskId: string; userId: string },
) =>
  database
    .updateTable('project_runs')
    .set({ renewed_at: new Date() })
    .where('user_id', '=', userId)
    .where('chat_id', 'in', (query) =>
      query.selectFrom('chats').select('id').where('task_id', '=', taskId),
    )
    .execute();
