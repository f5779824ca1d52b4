import { sql } from 'kysely';
import type { Database } from '../database/index.ts';

/**
 * What attempts run on websites' servers, as the service itself sees it. A computer that was switched off tells of no
 * end, and its command may go on.
 */
export const attemptCommands = (database: Database, instanceId: () => string | null) => ({
  /** Before it runs. Those of other work than Actions are not kept. */
  begin: (id: string, runId: string) =>
    database
      .insertInto('attempt_commands')
      .columns(['id', 'attempt_id', 'instance_id'])
      .expression(({ selectFrom, val }) =>
        selectFrom('task_attempts')
          .select([
            sql<string>`${id}::uuid`.as('id'),
            'task_attempts.id as attempt_id',
            sql<string | null>`${val(instanceId())}::uuid`.as('instance_id'),
          ])
          .where('run_id', '=', runId),
      )
      .execute(),

  /** It has ended, or has never begun. */
  end: (id: string, exitCode?: number | null) =>
    exitCode === undefined
      ? database.deleteFrom('attempt_commands').where('id', '=', id).execute()
      : database
          .updateTable('attempt_commands')
          .set({ ended_at: new Date(), exit_code: exitCode })
          .where('id', '=', id)
          .execute(),
});

/** A service that runs alone has lost sight of its commands when it starts anew. */
export const forgetLostCommands = (database: Database) =>
  database
    .updateTable('attempt_commands')
    .set({ ended_at: new Date() })
    .where('ended_at', 'is', null)
    .where('instance_id', 'is', null)
    .execute();

/** The attempts that have ended while a command of theirs still runs. */
export const leftBehind = (database: Database) =>
  database
    .selectFrom('attempt_commands')
    .innerJoin('task_attempts as former', 'former.id', 'attempt_id')
    .select('former.id')
    .where('attempt_commands.ended_at', 'is', null)
    .where('former.ended_at', 'is not', null)
    .where(({ or, eb, exists, selectFrom }) =>
      or([
        eb('instance_id', 'is', null),
        exists(
          selectFrom('service_instances')
            .select('service_instances.id')
            .whereRef('service_instances.id', '=', 'instance_id'),
        ),
      ]),
    );
