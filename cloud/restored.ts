import { existsSync } from 'node:fs';
import type { Secrets } from './base/secrets.ts';
import type { Database } from './database/index.ts';
import { repositoryFolder } from './github/index.ts';

/** Says what a restored copy of the service lacks, so that nobody finds out while they work. */
export async function reportLacking(services: {
  database: Database;
  secrets: Secrets;
  gitHubFolder: string;
}) {
  const { database, secrets, gitHubFolder } = services;
  const sources = await database
    .selectFrom('github_repositories')
    .select(['owner', 'name'])
    .execute();
  const missing = sources.filter((source) => !existsSync(repositoryFolder(gitHubFolder, source)));
  if (missing.length)
    console.error(
      `Missing in ${gitHubFolder}, restore it from a backup: ${missing.map(({ owner, name }) => `${owner}/${name}.git`).join(', ')}`,
    );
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
  ];
  const closed = sealed.filter(({ sealed }) => sealed && secrets.open(sealed) === undefined);
  if (closed.length)
    console.error(
      `The server key does not open the saved access to ${[...new Set(closed.map(({ name }) => name))].join(', ')}. Add the key that it was saved with to TRELLANE_SERVER_KEY, or save the access again.`,
    );
}
