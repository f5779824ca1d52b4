import { join } from 'node:path';
import type { Hono } from 'hono';
import { fullName } from '../names.ts';
import { repositoryIn } from '../repository.ts';
import type { Way } from '../way.ts';
import { accessPageOf, listPageOf, repositoryAccessPages } from './access-pages.ts';
import { beginConnection, gitHubPages } from './authorize.ts';
import { answerOfGit, gitHubServer } from './git-server.ts';
import { createKept, folderOf, type Keeping, keptFor } from './repositories.ts';

/** The way of a service without a GitHub App: it keeps the repositories itself, under the name that a person gives. */
export function keptRepositories(keeping: Keeping): Way {
  const { database, origin, folder } = keeping;
  const reach: Way['reach'] = async (userId, repository) =>
    (await keptFor(database, userId, repository))[0];
  const connection: Way['connection'] = async (userId) => {
    const person = await database
      .selectFrom('users')
      .select('github_login')
      .where('id', '=', userId)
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
    create: async (userId, named) => ({
      repository: await createKept(keeping, (await connection(userId)).login, named),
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

export { type Keeping, missingFolders } from './repositories.ts';

/** What the service puts in the place of GitHub's pages and of its Git server. */
export const keptPages = (keeping: Keeping) => (app: Hono) => {
  for (const add of [gitHubPages, gitHubServer, repositoryAccessPages]) add(keeping)(app);
};
