import { setTimeout as pause } from 'node:timers/promises';
import { type Kysely, sql } from 'kysely';
import pg from 'pg';
import type { Tables } from './tables.ts';
import { Unusable } from './unopened.ts';

interface Migration {
  name: string;
  text: string;
}

/**
 * So long a migration waits for a table that people work with. Where they wait for each other, the database ends one of
 * them after a second, and that must not be a person's work.
 */
const PATIENCE = '300ms';
const MOST_TRIES = 100;
/** It waited for too long, or for somebody who waited for it. */
const GAVE_WAY = ['55P03', '40P01'];

const schemaFiles = import.meta.glob<string>('./schema/*.sql', {
  query: '?raw',
  import: 'default',
  eager: true,
});
const migrationFiles = import.meta.glob<string>('./migrations/*.sql', {
  query: '?raw',
  import: 'default',
  eager: true,
});

/** By their names. */
const inOrder = (files: Record<string, string>): Migration[] =>
  Object.entries(files)
    .map(([file, text]) => ({ name: file.replace(/^.*\/|\.sql$/g, ''), text }))
    .sort((one, other) => (one.name < other.name ? -1 : 1));

/**
 * What a new database begins with. Others have come to the same by migrations, of which this was the last. Those from before
 * the first release may have more, which nobody uses, so a migration takes other names: `read_repositories`,
 * `attempt_commands`, `app_operations.outcome`, `repositories.read_position`, `repository_saves.writer_id` and `position`,
 * `schedules.approved`, `service_instances.busy_sites` and `seals_secrets`, `site_agents.words_of`, `site_skills.words_of`,
 * `skill_versions.saved_by`, `task_events.is_followed` and `workflow_settings.execute_by`.
 */
const SCHEMA = {
  name: '156-updates',
  text: inOrder(schemaFiles)
    .map(({ text }) => text)
    .join('\n'),
};
/** Of the migrations that others have come by, the first. */
const FIRST = '001-accounts';
const TOO_OLD = [
  'an older build has made it',
  'start the build of commit fe22b34c with it once, and then this one',
] as const;
const ANOTHERS = 'it has the tables of another program';
/** What the database says of a table that is there already. */
const TAKEN = '42P07';

/**
 * Makes the tables of a new database, and runs each later migration once. Instances of the former version go on
 * meanwhile, and may start again. So a migration only adds; what is not used any more goes with a later version.
 */
export async function migrate(
  database: Kysely<Tables>,
  later: readonly Migration[] = inOrder(migrationFiles),
): Promise<void> {
  const done = await migrationsDone(database);
  if (done.size && !done.has(SCHEMA.name))
    throw done.has(FIRST) ? new Unusable(...TOO_OLD) : new Unusable(ANOTHERS);
  const missing = [SCHEMA, ...later].filter(({ name }) => !done.has(name));
  // Each by itself, so that nobody's work waits for all of them, or holds what the next one needs. Nobody works yet in a
  // new database, where together they take far less time.
  const steps = done.size ? missing.map((migration) => [migration]) : [missing];
  // Once nobody's work is in the way.
  for (const step of steps)
    await givingWay(() => run(database, step)).catch((error) => {
      throw !done.size && error.code === TAKEN ? new Unusable(ANOTHERS) : error;
    });
}

/** Runs all of them or none, and then leaves nothing behind. */
const run = (database: Kysely<Tables>, migrations: readonly Migration[]) =>
  database.transaction().execute(async (open) => {
    // Instances that start together on an empty server would both make the table.
    await sql`select pg_advisory_xact_lock(1)`.execute(open);
    await sql`
      create table if not exists kysely_migration (
        name varchar(255) primary key,
        timestamp varchar(255) not null
      )`.execute(open);
    for (const { name, text } of migrations) {
      // Another instance may be doing the same.
      const first = await sql`
        insert into kysely_migration (name, timestamp)
        values (${name}, ${new Date().toISOString()})
        on conflict do nothing returning name`.execute(open);
      if (!first.rows.length) continue;
      await sql`set local lock_timeout = ${sql.lit(PATIENCE)}`.execute(open);
      await sql.raw(text).execute(open);
      await sql`set local lock_timeout = 0`.execute(open);
    }
  });

async function givingWay(work: () => Promise<void>) {
  for (let tries = 1; ; tries++)
    try {
      return await work();
    } catch (error) {
      const gaveWay = error instanceof pg.DatabaseError && GAVE_WAY.includes(error.code ?? '');
      if (!gaveWay || tries === MOST_TRIES) throw error;
      await pause(Math.random() * 1000);
    }
}

async function migrationsDone(database: Kysely<Tables>) {
  const known = await sql`select where to_regclass('kysely_migration') is not null`.execute(
    database,
  );
  if (!known.rows.length) return new Set<string>();
  const { rows } = await sql<{ name: string }>`select name from kysely_migration`.execute(database);
  return new Set(rows.map(({ name }) => name));
}
