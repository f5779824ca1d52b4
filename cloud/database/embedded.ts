import { PGlite, types } from '@electric-sql/pglite';
import type { PostgresPool, PostgresPoolClient } from 'kysely';

/**
 * Opens the embedded database in a folder, or in memory without one; a template is a database that was
 * dumped before. Its values have the types that the pool of a server gives.
 */
export const openEmbedded = (folder?: string, template?: Blob): Promise<PGlite> =>
  PGlite.create({
    ...(folder ? { dataDir: folder } : {}),
    ...(template ? { loadDataDir: template } : {}),
    parsers: {
      [types.INT8]: Number,
      [types.DATE]: (text: string) => text,
      [types.BYTEA]: (text: string) => Buffer.from(text.slice(2), 'hex'),
    },
  });

/** The embedded database in the form of a pool of one connection, which its users take in turn. */
export function embeddedPool(database: PGlite): PostgresPool {
  let last: Promise<void> = Promise.resolve();

  const query = async (text: string, values: readonly unknown[]) => {
    const result = values.length
      ? await database.query(text, [...values])
      : (await database.exec(text)).at(-1);
    return { ...result, rowCount: result?.affectedRows ?? 0 };
  };

  return {
    async connect() {
      const before = last;
      let release = () => {};
      last = new Promise((resolve) => {
        release = resolve;
      });
      await before;
      return { query, release } as unknown as PostgresPoolClient;
    },
    end: () => database.close(),
  };
}
