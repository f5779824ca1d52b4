import { statfsSync } from 'node:fs';
import { setTimeout as pause } from 'node:timers/promises';
import type { PGlite } from '@electric-sql/pglite';

const MB = 1024 ** 2;
/**
 * Where the embedded database can't make the next 16 MB of its log, it never answers again. The largest request takes
 * three times as much.
 */
const LEAST = 64 * MB;
/** A start may write the difference before anybody asks for something. */
const LEAST_AT_START = 128 * MB;
const BETWEEN_CHECKPOINTS = 5 * 60_000;

/** The bytes that may still be written into the folder. */
export function freeIn(folder: string): number {
  const { bavail, bsize } = statfsSync(folder);
  return bavail * bsize;
}

export async function roomToStart(folder: string, free: () => number): Promise<void> {
  if (free() >= LEAST_AT_START) return;
  console.error(
    `The disk is nearly full: the service starts as soon as ${folder} has ${LEAST_AT_START / MB} MB for it.`,
  );
  while (free() < LEAST_AT_START) await pause(1000);
}

/**
 * Lets the embedded database be read only while there is too little room to write, and gives back what its log takes:
 * by itself it does so only when it is closed. To be called between transactions.
 */
export function roomKeeper(database: PGlite, free: () => number): () => Promise<void> {
  let isFull = false;
  let checkpointDue = performance.now() + BETWEEN_CHECKPOINTS;
  return async () => {
    const wasFull = isFull;
    isFull = free() < LEAST;
    // One that fails on a full disk leaves the database in disorder.
    if (!isFull && performance.now() > checkpointDue) {
      await makeReadable(database);
      await database.exec('checkpoint');
      checkpointDue = performance.now() + BETWEEN_CHECKPOINTS;
    }
    if (isFull === wasFull) return;
    await database.exec(`set default_transaction_read_only = ${isFull ? 'on' : 'off'}`);
    console.error(
      isFull
        ? `The disk is nearly full: nothing is saved until the service’s data has ${LEAST / MB} MB again.`
        : 'The disk has room again, and everything is saved.',
    );
  };
}

/**
 * Whoever first reads a full page of a table has the database make a small file beside it, and reads nothing where that has
 * no room. So the beginning of each table is read while there is some.
 */
async function makeReadable(database: PGlite) {
  const { rows } = await database.query<{ name: string }>(`
    select oid::regclass as name from pg_class
    where relkind in ('r', 't') and pg_relation_size(oid) > 0 and pg_relation_size(oid, 'vm') = 0`);
  await database.exec(rows.map(({ name }) => `select from ${name} limit 1000;`).join(''));
}
