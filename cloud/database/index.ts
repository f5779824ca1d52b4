import { AsyncLocalStorage } from 'node:async_hooks';
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import {
  Kysely,
  PostgresDialect,
  type PostgresPool,
  type PostgresPoolClient,
  type Transaction,
} from 'kysely';
import pg from 'pg';
import { hashOf } from '../../shared/hash.ts';
import { embeddedPool, openEmbedded } from './embedded.ts';
import { lockFolder } from './folder-lock.ts';
import { migrate } from './migrations.ts';
import { freeIn, roomKeeper, roomToStart } from './room.ts';
import type { Tables } from './tables.ts';
import { isPlannedOnce } from './together.ts';
import { unopened } from './unopened.ts';

export { type Changes, written } from './changes.ts';
export { lockFolder } from './folder-lock.ts';
export { migrate } from './migrations.ts';
export { isSamePlace, type SiteId } from './same-place.ts';
export type { Row, Tables } from './tables.ts';
export { together } from './together.ts';
export type Database = Kysely<Tables>;

export type DatabasePlace =
  | { kind: 'server'; address: string }
  /** Its disk has so many bytes left, unless a test says otherwise. */
  | { kind: 'folder'; folder: string; free?: () => number }
  | { kind: 'memory'; template: Blob };

/** Opens the database, whichever kind it is, with all its tables. `destroy` closes it. */
export async function openDatabase(
  place: DatabasePlace,
  onQuery?: (text: string) => void,
): Promise<Database> {
  let database: Database | undefined;
  try {
    database = new Kysely<Tables>({
      dialect: new PostgresDialect({ pool: outsideTransactions(await poolOf(place)) }),
      log: (event) => onQuery?.(event.query.sql),
    });
    await migrate(database);
    return database;
  } catch (error) {
    await database?.destroy();
    throw unopened(place, error);
  }
}

/** An embedded database with all its tables, to start others from: far quicker than the migrations. */
export async function dumpedTemplate(): Promise<Blob> {
  const embedded = await openEmbedded();
  const database = new Kysely<Tables>({
    dialect: new PostgresDialect({ pool: embeddedPool(embedded) }),
  });
  await migrate(database);
  // Every copy would carry the databases that new ones are made of.
  await embedded.exec('update pg_database set datistemplate = false');
  for (const name of ['template0', 'template1']) await embedded.exec(`drop database ${name}`);
  const template = await embedded.dumpDataDir('none');
  await database.destroy();
  return template;
}

const LONGEST_SILENCE = 30_000;

const insideTransaction = new AsyncLocalStorage<true>();

/** Runs `work` in one transaction. It waits for nothing but the database. */
export const transaction = <Result>(
  database: Database,
  work: (transaction: Transaction<Tables>) => Promise<Result>,
): Promise<Result> =>
  database.transaction().execute((open) => insideTransaction.run(true, () => work(open)));

/** A query beside the open transaction would not see its writes, and never ends on one connection. */
function outsideTransactions(pool: PostgresPool): PostgresPool {
  return {
    async connect() {
      if (insideTransaction.getStore())
        throw new Error('A query inside a transaction has to go through that transaction.');
      return pool.connect();
    },
    end: () => pool.end(),
  };
}

/** Its connections plan those queries once that say so. */
const keepingPlans = (pool: pg.Pool): PostgresPool => ({
  async connect() {
    const client = await pool.connect();
    return {
      query: (text: string, values: unknown[]) =>
        client.query(
          isPlannedOnce(text) ? { name: hashOf(text).slice(0, 32), text } : text,
          values,
        ),
      release: () => client.release(),
    } as unknown as PostgresPoolClient;
  },
  end: () => pool.end(),
});

/** The pool would wait for ever for a server that says nothing. */
async function demandAnswer(address: string) {
  const client = new pg.Client({
    connectionString: address,
    connectionTimeoutMillis: LONGEST_SILENCE,
  });
  await client.connect();
  await client.end();
}

async function poolOf(place: DatabasePlace): Promise<PostgresPool> {
  switch (place.kind) {
    case 'server': {
      await demandAnswer(place.address);
      const pool = new pg.Pool({
        connectionString: place.address,
        types: serverTypes,
        // Whoever asked a machine that has gone without a word would wait for ever.
        keepAlive: true,
        keepAliveInitialDelayMillis: 10_000,
      });
      // An idle connection that breaks is replaced by the next query.
      pool.on('error', (error) => console.error(`Database: ${error.message}`));
      // One that breaks inside a transaction fails its next query, and must not end the whole service.
      pool.on('connect', (client) => client.on('error', () => {}));
      return keepingPlans(pool);
    }
    case 'folder': {
      mkdirSync(place.folder, { recursive: true, mode: 0o700 });
      const { free = () => freeIn(place.folder) } = place;
      await roomToStart(place.folder, free);
      const unlock = lockFolder(place.folder);
      const folder = join(place.folder, 'database');
      // Its files are open to everybody, and the folder around them may be one that was there before.
      mkdirSync(folder, { recursive: true, mode: 0o700 });
      const database = await openEmbedded(folder).catch((error) => {
        unlock();
        throw error;
      });
      const pool = embeddedPool(database, roomKeeper(database, free));
      return { ...pool, end: () => pool.end().finally(unlock) };
    }
    case 'memory':
      return embeddedPool(await openEmbedded(undefined, place.template));
  }
}

const { builtins } = pg.types;
const serverTypes = {
  getTypeParser: ((type: number, format?: 'text') => {
    if (type === builtins.INT8) return Number;
    if (type === builtins.DATE) return String;
    return pg.types.getTypeParser(type, format);
  }) as typeof pg.types.getTypeParser,
};
