import type { Database } from '../database/index.ts';
import { Refusal } from '../http/refusal.ts';
import { gitHubAccess, repositoryFolder } from './repositories.ts';

interface Store {
  database: Database;
  gitHubFolder: string;
}

export interface WebsiteSource {
  /** "owner/name", as people read it. */
  repository: string;
  branch: string;
  folder: string;
}

const REPOSITORY_NEEDED = 'Choose the GitHub repository for this website.';
const NOT_CONNECTED =
  'GitHub is not connected. Open Settings > Connections and connect the account that has access to this website repository.';
const NO_ACCESS =
  'Trellane cannot access this website repository with your GitHub account. Ask the repository owner to grant access, or allow the repository under Settings > Connections > Manage repository access, then check again.';
/** The window says more about it. */
const READ_ONLY = 'Ask the repository administrator for write access.';

export const boundRepository = (database: Database, siteId: string) =>
  database
    .selectFrom('website_repositories')
    .selectAll()
    .where('site_id', '=', siteId)
    .executeTakeFirst();

/** The GitHub account that a person has connected. */
export async function gitHubLogin(database: Database, userId: string): Promise<string> {
  const person = await database
    .selectFrom('users')
    .select('github_login')
    .where('id', '=', userId)
    .executeTakeFirst();
  if (!person?.github_login) throw new Refusal(403, NOT_CONNECTED, 'github_authorization_required');
  return person.github_login;
}

/** The repository of a website’s source, as far as the person’s own GitHub account reaches it. */
export async function websiteSource(
  { database, gitHubFolder }: Store,
  siteId: string,
  userId: string,
  wanted: 'read' | 'write' = 'read',
): Promise<WebsiteSource> {
  const bound = await boundRepository(database, siteId);
  if (!bound) throw new Refusal(409, REPOSITORY_NEEDED, 'website_repository_required');
  const access = await gitHubAccess(database, await gitHubLogin(database, userId), bound);
  if (!access) throw new Refusal(403, NO_ACCESS);
  if (wanted === 'write' && access !== 'write') throw new Refusal(403, READ_ONLY);
  return {
    repository: `${bound.owner}/${bound.name}`,
    branch: bound.branch,
    folder: repositoryFolder(gitHubFolder, bound),
  };
}
