import { setTimeout as pause } from 'node:timers/promises';
import { type Kysely, sql } from 'kysely';
import pg from 'pg';
import type { Tables } from './tables.ts';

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

/** What a new database begins with. Others have come to the same by migrations, of which this was the last. */
const SCHEMA = {
  name: '156-updates',
  text: inOrder(schemaFiles)
    .map(({ text }) => text)
    .join('\n'),
};
const TOO_OLD =
  'This database was made by an older build, and was left as it is. Start the build of commit fe22b34c with it once, and then this one.';

/**
 * Makes the tables of a new database, and runs each later migration once. Instances of the former version go on
 * meanwhile, and may start again. So a migration only adds; what is not used any more goes with a later version.
 */
export async function migrate(
  database: Kysely<Tables>,
  later: readonly Migration[] = inOrder(migrationFiles),
): Promise<void> {
  const done = await migrationsDone(database);
  if (done.size && !done.has(SCHEMA.name)) throw new Error(TOO_OLD);
  const missing = [SCHEMA, ...later].filter(({ name }) => !done.has(name));
  // Each by itself, so that nobody's work waits for all of them, or holds what the next one needs. Nobody works yet in a
  // new database, where together they take far less time.
  const steps = done.size ? missing.map((migration) => [migration]) : [missing];
  // Once nobody's work is in the way.
  for (const step of steps) await givingWay(() => run(database, step));
}

/** Runs all of them or none. */
const run = (database: Kysely<Tables>, migrations: readonly Migration[]) =>
  database.transaction().execute(async (open) => {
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

const migrationsDone = (database: Kysely<Tables>) =>
  database.transaction().execute(async (open) => {
    // Instances that start together on an empty server would both make the table.
    await sql`select pg_advisory_xact_lock(1)`.execute(open);
    await sql`
      create table if not exists kysely_migration (
        name varchar(255) primary key,
        timestamp varchar(255) not null
      )`.execute(open);
    const { rows } = await sql<{ name: string }>`select name from kysely_migration`.execute(open);
    return new Set(rows.map(({ name }) => name));
  });
