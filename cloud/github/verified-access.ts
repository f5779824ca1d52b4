import type { Database, Row } from '../database/index.ts';

/** What a person's account was last seen to be allowed in a website's repository, or has asked for. */
export const rememberAccess = (
  database: Database,
  { site_id, user_id, ...seen }: Omit<Row<'repository_access'>, 'changed_at'>,
) =>
  database
    .insertInto('repository_access')
    .values({ site_id, user_id, ...seen })
    .onConflict((known) => known.columns(['site_id', 'user_id']).doUpdateSet(seen))
    .execute();
