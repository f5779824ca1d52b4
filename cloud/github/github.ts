import { join } from 'node:path';
import type { Hono } from 'hono';
import type { Secrets } from '../base/secrets.ts';
import { Refusal } from '../http/refusal.ts';
import {
  type GitHubAppSettings,
  gitHubClient,
  gitHubRepositories,
  returnPage,
} from './app/index.ts';
import { type Keeping, keptPages, keptRepositories, namingPage } from './kept/index.ts';
import { fullName } from './names.ts';
import type { RepositoryHost, RepositoryPlace } from './repository-host.ts';
import { NO_ACCESS } from './sentences.ts';

interface Options extends Keeping {
  secrets: Secrets;
  app: GitHubAppSettings | undefined;
}

/**
 * The repositories of websites' code, and the service's own pages about them. With a GitHub App they are at GitHub; those
 * that the service has kept itself before stay where they are, for the same people.
 */
export function createGitHub({ app, ...options }: Options): {
  github: RepositoryHost;
  pages(web: Hono): void;
} {
  const kept = keptRepositories(options);
  const addKept = keptPages(options);
  const store = app && {
    ...options,
    client: gitHubClient(app),
    // No account has a name like that.
    folder: join(options.folder, '.cache'),
  };
  const own = store && gitHubRepositories(store);
  const wayOf = ({ github_id }: RepositoryPlace): RepositoryHost => {
    if (!github_id) return kept;
    // The App that knew it was taken from the service's settings.
    if (!own) throw new Refusal(403, NO_ACCESS);
    return own;
  };
  const pagesOf = ({ github_id }: RepositoryPlace) => (github_id && own) || kept;
  return {
    github: {
      ...kept,
      ...own,
      reach: async (userId, repository) => wayOf(repository).reach(userId, repository),
      open: (repository) => wayOf(repository).open(repository),
      pass: async (request, repository, path) => wayOf(repository).pass(request, repository, path),
      address: (repository) => pagesOf(repository).address(repository),
      accessPage: (repository) => pagesOf(repository).accessPage(repository),
      ...(own && {
        find: async (userId, named) =>
          (await own.find(userId, named)) ?? (await kept.find(userId, named)),
        async reachable(userId) {
          const [there, here] = [await own.reachable(userId), await kept.reachable(userId)];
          const names = new Set(there.repositories.map((one) => fullName(one).toLowerCase()));
          const others = here.repositories.filter((one) => !names.has(fullName(one)));
          return { ...there, repositories: [...there.repositories, ...others] };
        },
      }),
    },
    pages(web) {
      addKept(web);
      (store ? returnPage(store) : namingPage(options))(web);
    },
  };
}
