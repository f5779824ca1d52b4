import type { Updateable } from 'kysely';
import type { Row, Tables } from './tables.ts';

/** What may change in a row, as it is read. */
export type Changes<Name extends keyof Tables> = {
  [Column in keyof Updateable<Tables[Name]> & keyof Row<Name>]?: Row<Name>[Column];
};

const isJson = (value: unknown) =>
  typeof value === 'object' && value !== null && !(value instanceof Date);

/**
 * The changes as the database takes them: what a column holds as JSON is written out. For tables where no other column holds
 * an object or a list, apart from times. A column that is undefined stays as it is.
 */
export const written = <Name extends keyof Tables>(changes: Changes<Name>) =>
  Object.fromEntries(
    Object.entries(changes).map(([column, value]) => [
      column,
      isJson(value) ? JSON.stringify(value) : value,
    ]),
  ) as Updateable<Tables[Name]>;
