export const view = (rows: readonly object[], names: string) =>
  rows.map((row) => picked(row, names.split(' ')));

/** The named fields that hold a single value, in this order. */
export const picked = (row: object, names: readonly string[]) =>
  Object.fromEntries(
    names.flatMap((name) => {
      const value = (row as Record<string, unknown>)[name];
      return value === undefined || (typeof value === 'object' && value) ? [] : [[name, value]];
    }),
  );
