import type { Database } from '../database/index.ts';
import { Refusal } from '../http/refusal.ts';
import { git, headOf } from './contents.ts';
import {
  gitHubAccess,
  reachableRepositories,
  repositoryFolder,
  repositoryNamed,
  type Store,
} from './repositories.ts';
import { rememberAccess } from './verified-access.ts';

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

export async function gitHubConnection(database: Database, userId: string) {
  const person = await database
    .selectFrom('users')
    .select('github_login')
    .where('id', '=', userId)
    .executeTakeFirst();
  const login = person?.github_login ?? '';
  return { connected: login !== '', login };
}

/** The GitHub account that a person has connected. */
export async function gitHubLogin(database: Database, userId: string): Promise<string> {
  const { connected, login } = await gitHubConnection(database, userId);
  if (!connected) throw new Refusal(403, NOT_CONNECTED, 'github_authorization_required');
  return login;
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

/** Makes a repository that the person reaches the website's. Its default branch comes with it. */
export async function bindRepository(
  { database }: Store,
  siteId: string,
  userId: string,
  repository: string,
): Promise<string> {
  const wanted = repositoryNamed(repository);
  const login = await gitHubLogin(database, userId);
  const access = wanted && (await gitHubAccess(database, login, wanted));
  if (!access) throw new Refusal(403, NO_ACCESS);
  const bound = { ...wanted, branch: 'main' };
  await database
    .insertInto('website_repositories')
    .values({ site_id: siteId, ...bound })
    .onConflict((conflict) => conflict.column('site_id').doUpdateSet(bound))
    .execute();
  if (access === 'write')
    await rememberAccess(database, {
      site_id: siteId,
      user_id: userId,
      login,
      ...wanted,
      state: 'verified',
    });
  return `${wanted.owner}/${wanted.name}`;
}

/** Nothing of a name in other letters, which no repository can have. */
const words = (text: string) =>
  text
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '');

/** The one repository whose name looks like the website's. */
export async function suggestedRepository(database: Database, siteId: string, userId: string) {
  const website = await database
    .selectFrom('websites')
    .select(['name', 'url'])
    .where('id', '=', siteId)
    .executeTakeFirstOrThrow();
  const [label = ''] = new URL(website.url).hostname.replace(/^www\./, '').split('.');
  const names = [words(website.name), words(label)].filter(Boolean);
  const reachable = await reachableRepositories(database, await gitHubLogin(database, userId));
  const alike = reachable.filter(({ name }) => names.some((known) => name.includes(known)));
  const [only, ...others] = alike;
  return {
    suggestion:
      only && !others.length
        ? { repository: `${only.owner}/${only.name}`, reason: 'Its name matches this website.' }
        : null,
    ambiguous: others.length > 0,
  };
}

const MOST_MATCHES = 100;

/** File names and lines that hold the text, in any letter case. */
export async function searchSource(folder: string, branch: string, query: string) {
  const head = await headOf(folder, branch);
  if (!head) return { paths: [], matches: [], incomplete: false };
  const listed = await git(folder, 'ls-tree', '-r', '-z', '--name-only', head);
  const wanted = query.toLowerCase();
  const paths = listed.split('\0').filter((path) => path.toLowerCase().includes(wanted));
  // It ends with 1 when nothing was found.
  const found = await git(
    folder,
    'grep',
    '-I',
    '-i',
    '-F',
    '-n',
    '-z',
    '-e',
    query,
    head,
    '--',
  ).catch(() => '');
  const lines = [...found.matchAll(/^[0-9a-f]{40}:([^\0]*)\0\d+\0(.*)$/gm)];
  return {
    paths,
    matches: lines
      .slice(0, MOST_MATCHES)
      .map(([, path = '', line = '']) => ({ path, excerpt: line.trim().slice(0, 300) })),
    incomplete: lines.length > MOST_MATCHES,
  };
}
