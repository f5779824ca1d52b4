import { execFile } from 'node:child_process';
import { join } from 'node:path';
import { promisify } from 'node:util';
import type { Database } from '../database/index.ts';
import { Refusal } from '../http/refusal.ts';

const run = promisify(execFile);

/** Whose it is and what it is called, both written small. */
export interface GitHubRepository {
  owner: string;
  name: string;
}

const LOGIN = /^(?!.*--)[a-z0-9][a-z0-9-]{0,37}[a-z0-9]?$/i;
const NAME = /^(?!\.{1,2}$)[a-z0-9._-]{1,100}$/i;

export const isGitHubLogin = (text: string) => LOGIN.test(text);

/** Reads "owner/name" as people write it, and as Git asks for it. */
export function repositoryNamed(text: string): GitHubRepository | undefined {
  const [owner = '', name = '', ...more] = text.split('/');
  const own = more.length ? '' : name.replace(/\.git$/i, '');
  return LOGIN.test(owner) && NAME.test(own)
    ? { owner: owner.toLowerCase(), name: own.toLowerCase() }
    : undefined;
}

/** The settings of this computer's accounts change nothing for the service's repositories. */
export const GIT_ENVIRONMENT = {
  PATH: process.env.PATH,
  GIT_CONFIG_NOSYSTEM: '1',
  GIT_CONFIG_GLOBAL: '/dev/null',
};

/** What the repositories in GitHub's place are found with. */
export interface Store {
  database: Database;
  gitHubFolder: string;
}

export const repositoryFolder = (gitHubFolder: string, { owner, name }: GitHubRepository) =>
  join(gitHubFolder, owner, `${name}.git`);

/** Answers the folder of an empty repository that nobody knows of yet. Called again: does nothing. */
export async function prepareRepositoryFolder(
  gitHubFolder: string,
  repository: GitHubRepository,
): Promise<string> {
  const folder = repositoryFolder(gitHubFolder, repository);
  const settings = ['--bare', '--quiet', '--template=', '--initial-branch=main'];
  await run('git', ['init', ...settings, folder], { env: GIT_ENVIRONMENT });
  return folder;
}

export async function createGitHubRepository(
  { database, gitHubFolder }: Store,
  repository: GitHubRepository,
): Promise<void> {
  await prepareRepositoryFolder(gitHubFolder, repository);
  const added = await database
    .insertInto('github_repositories')
    .values(repository)
    .onConflict((conflict) => conflict.doNothing())
    .returning('name')
    .executeTakeFirst();
  if (!added) throw new Refusal(409, 'This account already has a repository of that name.');
}

/** Those of the account, and those that others share with it. */
export const reachableRepositories = (
  database: Database,
  login: string,
): Promise<GitHubRepository[]> =>
  database
    .selectFrom('github_repositories as repository')
    .select(['owner', 'name'])
    .where(({ or, eb, exists, selectFrom }) =>
      or([
        eb('owner', '=', login.toLowerCase()),
        exists(
          selectFrom('github_collaborators as other')
            .select('other.login')
            .whereRef('other.owner', '=', 'repository.owner')
            .whereRef('other.name', '=', 'repository.name')
            .where('other.login', '=', login.toLowerCase()),
        ),
      ]),
    )
    .orderBy('owner')
    .orderBy('name')
    .execute();

/** What the account may do there. Nothing also when there is no such repository. */
export async function gitHubAccess(
  database: Database,
  login: string,
  { owner, name }: GitHubRepository,
): Promise<'read' | 'write' | undefined> {
  const found = await database
    .selectFrom('github_repositories as repository')
    .leftJoin('github_collaborators as other', (join) =>
      join
        .onRef('other.owner', '=', 'repository.owner')
        .onRef('other.name', '=', 'repository.name')
        .on('other.login', '=', login.toLowerCase()),
    )
    .select('access')
    .where('repository.owner', '=', owner)
    .where('repository.name', '=', name)
    .executeTakeFirst();
  if (found && owner === login.toLowerCase()) return 'write';
  return found?.access ?? undefined;
}
