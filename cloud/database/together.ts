import { type Expression, type ShallowDehydrateObject, type Simplify, sql } from 'kysely';
import { jsonArrayFrom } from 'kysely/helpers/postgres';
import type { Database } from './index.ts';

type Queries = Record<string, Expression<object>>;
/** In these rows times are texts. */
type Lists<Wanted extends Queries> = {
  [Name in keyof Wanted]: Wanted[Name] extends Expression<infer Found>
    ? Simplify<ShallowDehydrateObject<Found>>[]
    : never;
};

const PLANNED_ONCE = '/* planned once */';

/** Whether a connection keeps the plan of this query. It stays right when tables get new columns: all answers are JSON. */
export const isPlannedOnce = (query: string) => query.startsWith(`select ${PLANNED_ONCE}`);

/**
 * Reads several short lists in one query, for what people ask for all the time. Most of what such queries take is their
 * planning, so only the parameters may differ from one time to the next.
 */
export async function together<Wanted extends Queries>(
  database: Database,
  queries: Wanted,
): Promise<Lists<Wanted>> {
  const found = await database
    .selectNoFrom(Object.entries(queries).map(([name, query]) => jsonArrayFrom(query).as(name)))
    .modifyFront(sql.raw(PLANNED_ONCE))
    .executeTakeFirstOrThrow();
  return found as Lists<Wanted>;
}
