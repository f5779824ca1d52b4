import { join } from 'node:path';
import type { Hono } from 'hono';
import { fullName } from '../names.ts';
import { repositoryIn } from '../repository.ts';
import type { RepositoryHost } from '../repository-host.ts';
import { accessPageOf, listPageOf, repositoryAccessPages } from './access-pages.ts';
import { beginConnection } from './authorize.ts';
import { answerOfGit, gitHubServer } from './git-server.ts';
import { createKept, folderOf, type Keeping, keptFor } from './repositories.ts';

/** The way of a service without a GitHub App: it keeps the repositories itself, under the name that a person gives. */
export function keptRepositories(keeping: Keeping): RepositoryHost {
  const { database, origin, folder } = keeping;
  const reach: RepositoryHost['reach'] = async (userId, repository) =>
    (await keptFor(database, userId, repository))[0];
  const connection: RepositoryHost['connection'] = async (userId) => {
    // The account may be one at GitHub, from when the service had a GitHub App.
    const person = await database
      .selectFrom('users')
      .innerJoin('github_accounts as account', 'user_id', 'users.id')
      .select('github_login')
      .where('users.id', '=', userId)
      .where(({ eb, fn, ref }) => eb(fn('lower', ['github_login']), '=', ref('account.login')))
      .executeTakeFirst();
    const login = person?.github_login ?? '';
    return { connected: login !== '', login, accessPage: listPageOf(origin), gitHub: null };
  };
  return {
    connect: (userId) => beginConnection(keeping, userId),
    connection,

    reachable: async (userId) => ({
      repositories: await keptFor(database, userId),
      installations: [],
      installUrl: listPageOf(origin),
    }),
    reach,
    find: (userId, named) => reach(userId, { ...named, github_id: null }),
    create: async (userId, named, workspaceId) => ({
      repository: await createKept(keeping, (await connection(userId)).login, named, workspaceId),
    }),
    open: (repository) => repositoryIn(join(folder, folderOf(repository))),
    pass: (request, repository, path) =>
      answerOfGit(request, {
        GIT_PROJECT_ROOT: folder,
        PATH_INFO: `/${folderOf(repository)}/${path}`,
      }),
    address: (repository) => `${origin}/github/${fullName(repository)}`,
    accessPage: (repository) => accessPageOf(origin, repository),
  };
}

export { namingPage } from './authorize.ts';
export { type Keeping, missingFolders } from './repositories.ts';

/** What the service puts in the place of GitHub's pages and of its Git server. */
export const keptPages = (keeping: Keeping) => (app: Hono) => {
  for (const add of [gitHubServer, repositoryAccessPages]) add(keeping)(app);
};
