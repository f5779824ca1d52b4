import { type Migration, sql } from 'kysely';

const texts = import.meta.glob<string>('./migrations/*.sql', {
  query: '?raw',
  import: 'default',
  eager: true,
});

/** The files of the folder "migrations", run once each in the order of their names. */
export const migrations: Record<string, Migration> = Object.fromEntries(
  Object.entries(texts).map(([file, text]) => [
    file.replace(/^.*\/|\.sql$/g, ''),
    {
      up: async (database) => {
        await sql.raw(text).execute(database);
      },
    },
  ]),
);
