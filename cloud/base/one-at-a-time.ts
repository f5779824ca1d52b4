import { randomUUID } from 'node:crypto';
import { setTimeout as pause } from 'node:timers/promises';
import { sql } from 'kysely';
import type { Database } from '../database/index.ts';

/** Whoever has been silent for so long has ended in the middle of it. */
const SILENCE = sql<Date>`now() + interval '15 seconds'`;
const SIGN_OF_LIFE = 5000;
const LOOK = 100;

/** How many works this program does. */
let ownWorks = 0;
export const hasOwnWork = () => ownWorks > 0;

interface Begun<Result> {
  /** Nothing where it was being done already, on whichever instance of the service: then it has ended there. */
  end: Promise<{ result: Result } | undefined>;
}

/** Begins a work that must not be done twice at the same time. From then on `isUnderWay` tells everybody. */
export async function beginAlone<Result>(
  database: Database,
  key: string,
  work: () => Promise<Result>,
): Promise<Begun<Result>> {
  const holder = randomUUID();
  const claim = await database
    .insertInto('running_work')
    .values({ key, holder, until: SILENCE })
    .onConflict((conflict) =>
      conflict
        .column('key')
        .doUpdateSet({ holder, until: SILENCE })
        .where('running_work.until', '<', sql<Date>`now()`),
    )
    .returning('key')
    .executeTakeFirst();
  return { end: claim ? held(database, { key, holder }, work) : over(database, key) };
}

/** The same for whoever waits for the end. */
export const alone = async <Result>(...order: Parameters<typeof beginAlone<Result>>) =>
  (await beginAlone(...order)).end;

/** For a work that finds out itself what was done before: everybody's turn comes. */
export async function inTurn<Result>(
  database: Database,
  key: string,
  work: () => Promise<Result>,
): Promise<Result> {
  const own = await alone(database, key, work);
  return own ? own.result : inTurn(database, key, work);
}

/** Where an instance of the service starts alone, nobody has to wait for the silence of those that were killed. */
export const forgetInterruptedWork = (database: Database, instanceId: string | null) =>
  database
    .deleteFrom('running_work')
    .where(({ not, exists, selectFrom }) =>
      not(
        exists(
          selectFrom('service_instances').select('id').where('id', 'is distinct from', instanceId),
        ),
      ),
    )
    .execute();

/** Whether somebody is doing it now. */
export async function isUnderWay(database: Database, key: string): Promise<boolean> {
  const claim = await database
    .selectFrom('running_work')
    .select('key')
    .where('key', '=', key)
    .where('until', '>', sql<Date>`now()`)
    .executeTakeFirst();
  return claim !== undefined;
}

async function over(database: Database, key: string) {
  while (await isUnderWay(database, key)) await pause(LOOK);
  return undefined;
}

async function held<Result>(
  database: Database,
  { key, holder }: { key: string; holder: string },
  work: () => Promise<Result>,
) {
  ownWorks++;
  const alive = setInterval(() => {
    database
      .updateTable('running_work')
      .set({ until: SILENCE })
      .where('key', '=', key)
      .where('holder', '=', holder)
      .execute()
      .catch(() => {});
  }, SIGN_OF_LIFE).unref();
  try {
    return { result: await work() };
  } finally {
    clearInterval(alive);
    ownWorks--;
    // Where the database can't be reached, the silence tells the others.
    await database
      .deleteFrom('running_work')
      .where('key', '=', key)
      .where('holder', '=', holder)
      .execute()
      .catch(() => {});
  }
}
