import { existsSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { setAsideAfterRestore } from './actions/index.ts';
import type { Secrets } from './base/secrets.ts';
import type { Database } from './database/index.ts';
import { type Keeping, missingFolders } from './github/index.ts';
import { skipMissedRuns } from './schedules/index.ts';

/** The commands that restore a backup leave this file in the data folder. */
const MARK = 'restored';

/** Nothing that may have been done since the backup was made is done a second time unless somebody asks for it. */
export async function holdBackAfterRestore(database: Database, folder: string) {
  const mark = join(folder, MARK);
  if (!existsSync(mark)) return;
  const actions = await setAsideAfterRestore(database);
  const schedules = await skipMissedRuns(database);
  rmSync(mark);
  console.log(
    `Restored from a backup. Actions that wait for somebody to queue them again: ${actions}. Schedules that left out a run: ${schedules}.`,
  );
}

/** Says what a restored copy of the service lacks, so that nobody finds out while they work. */
export async function reportLacking(services: {
  database: Database;
  secrets: Secrets;
  keeping: Keeping;
}) {
  const { database, secrets, keeping } = services;
  const missing = await missingFolders(keeping);
  if (missing.length)
    console.error(`Missing in ${keeping.folder}, restore it from a backup: ${missing.join(', ')}`);
  const sealed = [
    ...(await database
      .selectFrom('hosting_secrets')
      .innerJoin('hostings', 'hostings.id', 'hosting_id')
      .select(['name', 'sealed'])
      .execute()),
    ...(await database
      .selectFrom('website_keys')
      .innerJoin('websites', 'websites.id', 'site_id')
      .select(['name', 'sealed'])
      .execute()),
    ...(await database
      .selectFrom('connector_accounts')
      .select(['label as name', 'tokens as sealed'])
      .execute()),
    ...(await database
      .selectFrom('github_connections')
      .select(['login as name', 'tokens as sealed'])
      .execute()),
  ];
  const closed = sealed.filter(({ sealed }) => sealed && secrets.open(sealed) === undefined);
  if (closed.length)
    console.error(
      `The server key does not open the saved access to ${[...new Set(closed.map(({ name }) => name))].join(', ')}. Add the key that it was saved with to TRELLANE_SERVER_KEY, or save the access again.`,
    );
}
