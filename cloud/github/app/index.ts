import { setTimeout as pause } from 'node:timers/promises';
import { sql } from 'kysely';
import { type Database, transaction } from '../../database/index.ts';
import { Refusal } from '../../http/refusal.ts';
import { fullName, hasShellSigns } from '../names.ts';
import { repositoryIn } from '../repository.ts';
import type { ReachedRepository, RepositoryHost } from '../repository-host.ts';
import { connectionOf, type GitHubStore, inNameOf } from './accounts.ts';
import { beginAuthorization } from './authorize.ts';
import { authorizationOf, createCache } from './cache.ts';
import { busy, isStatus, unlessMissing } from './client.ts';
import { createWhereabouts, type Whereabouts } from './whereabouts.ts';

export { type GitHubAccount, saveAccount } from './accounts.ts';
export { returnPage } from './authorize.ts';
export { type GitHubAppSettings, gitHubClient } from './client.ts';

const MINUTE = 60_000;
const PATIENCE = 2_000;

/** The way of a service with a GitHub App: the repositories are those at GitHub, and so is what people may do there. */
export function gitHubRepositories(
  store: GitHubStore & { origin: string; folder: string },
): RepositoryHost {
  const { database, client, origin } = store;
  const whereabouts = createWhereabouts(client, (found) => noteFound(database, found));
  const cached = createCache({ ...store, whereabouts });
  const rights = new Map<string, { at: number; reached: ReachedRepository }>();
  let app: ReturnType<typeof client.app.rest.apps.getAuthenticated> | undefined;

  /** Where people install the App, or choose what it may use. */
  async function installPage() {
    app ??= client.app.rest.apps.getAuthenticated();
    app.catch(() => {
      app = undefined;
    });
    const page = (await unlessMissing(app))?.data?.html_url;
    if (!page) throw busy();
    return `${page}/installations/new`;
  }

  async function look(userId: string, place: Whereabouts): Promise<ReachedRepository | undefined> {
    const connection = await connectionOf(store, userId);
    const key = `${connection?.tokens && connection.account_id} ${place.id}`;
    const last = rights.get(key);
    if (last && Date.now() - last.at < MINUTE) return last.reached;
    const answer = await inNameOf(store, userId, (token) =>
      client.person(token).rest.repos.get({ owner: place.owner, repo: place.name }),
    );
    if (!answer || String(answer.data.id) !== place.id) return;
    const { id, owner, name, branch, isArchived } = place;
    const isWriter = answer.data.permissions?.push && !isArchived;
    const access = isWriter ? 'write' : 'read';
    const reached = { owner, name, github_id: id, branch, access } as const;
    rights.set(key, { at: Date.now(), reached });
    return reached;
  }

  const reach: RepositoryHost['reach'] = async (userId, repository) => {
    const place = await whereabouts(repository);
    return place && look(userId, place);
  };

  return {
    connect: (userId) => beginAuthorization(store, origin, userId),

    async connection(userId) {
      const connection = await connectionOf(store, userId);
      return {
        connected: Boolean(connection?.tokens && store.secrets.open(connection.tokens)),
        login: connection?.login ?? '',
        gitHub: client.web,
        // The rest is known also while GitHub does not answer.
        accessPage: await Promise.race([
          installPage().catch(() => undefined),
          pause(PATIENCE, undefined, { ref: false }),
        ]),
      };
    },

    async reachable(userId) {
      const found = await inNameOf(store, userId, async (token) => {
        const person = client.person(token);
        const { rest } = person;
        const installations = (
          await person.paginate(rest.apps.listInstallationsForAuthenticatedUser, { per_page: 100 })
        ).filter(({ suspended_at }) => !suspended_at);
        const lists = installations.map(({ id }) =>
          person.paginate(rest.apps.listInstallationReposForAuthenticatedUser, {
            installation_id: id,
            per_page: 100,
          }),
        );
        return { installations, repositories: (await Promise.all(lists)).flat() };
      });
      return {
        repositories: (found?.repositories ?? []).map((repository) => ({
          owner: repository.owner.login,
          name: repository.name,
          github_id: String(repository.id),
          branch: repository.default_branch,
          access: repository.permissions?.push && !repository.archived ? 'write' : 'read',
        })),
        installations: (found?.installations ?? []).map(({ html_url }) => ({
          configureUrl: html_url,
        })),
        installUrl: await installPage(),
      };
    },

    reach,

    async find(userId, { owner, name }) {
      const answer = await inNameOf(store, userId, (token) =>
        client.person(token).rest.repos.get({ owner, repo: name }),
      );
      return answer && reach(userId, { owner, name, github_id: String(answer.data.id) });
    },

    async create(userId, { owner, name }) {
      const connection = await connectionOf(store, userId);
      const isOwn = owner.toLowerCase() === connection?.login.toLowerCase();
      const answer = await inNameOf(store, userId, async (token) => {
        const { repos } = client.person(token).rest;
        const wanted = { name, private: true };
        return isOwn
          ? repos.createForAuthenticatedUser(wanted)
          : repos.createInOrg({ org: owner, ...wanted });
      }).catch((error) => {
        if (!isStatus(error, 422)) throw error;
        const [problem] = Object(error.response?.data).errors ?? [];
        const reason = String(problem?.message ?? error.message).replace(/\.$/, '');
        throw /already exists/.test(reason)
          ? new Refusal(409, 'This account already has a repository of that name.')
          : new Refusal(403, `GitHub did not make the repository: ${reason}.`);
      });
      if (!answer)
        throw new Refusal(
          403,
          `GitHub does not let Trellane make a repository in ${owner}. Choose Manage repository access to allow it, then try again.`,
        );
      const { data } = answer;
      const place = { owner: data.owner.login, name: data.name, github_id: String(data.id) };
      const reached = await reach(userId, place);
      return reached
        ? { repository: reached }
        : {
            repository: { ...place, branch: data.default_branch, access: 'write' },
            installUrl: await installPage(),
          };
    },

    open(repository) {
      const { folder, origin } = cached(repository);
      return repositoryIn(folder, origin);
    },

    async pass(request, repository, path) {
      const place = await whereabouts(repository);
      if (!place) throw busy();
      const address = new URL(`/${place.owner}/${place.name}.git/${path}`, client.web);
      address.search = new URL(request.url).search;
      const headers = new Headers({ Authorization: authorizationOf(place.token) });
      for (const name of ['accept', 'content-type', 'content-encoding', 'git-protocol']) {
        const value = request.headers.get(name);
        if (value) headers.set(name, value);
      }
      const answer = await fetch(address, {
        method: request.method,
        headers,
        signal: request.signal,
        ...(request.body && { body: request.body, duplex: 'half' }),
      } as RequestInit).catch(() => undefined);
      // A 401 would end the session of whoever asks us.
      if (!answer?.ok) throw busy();
      const type = answer.headers.get('content-type') ?? 'application/octet-stream';
      return new Response(answer.body, { headers: { 'Content-Type': type } });
    },

    address: (repository) => `${client.web}/${fullName(repository)}`,
    accessPage: ({ owner, name }) => `${client.web}/${owner}/${name}/settings/access`,
  };
}

/** Where Actions say what their prepared changes belong to. */
const NAMED_IN_ACTIONS = [
  ['tasks', 'delivery', '{artifact,repository}'],
  ['task_attempts', 'source', '{repository}'],
] as const;

/**
 * What GitHub says now of a repository holds for the websites and skills that have it, and for Actions under way. People
 * keep what they were seen to be allowed there under its former name.
 */
const noteFound = (database: Database, { id, owner, name, branch }: Whereabouts) =>
  transaction(database, async (open) => {
    for (const [table, column, place] of NAMED_IN_ACTIONS)
      await sql`
        update ${sql.table(table)} as work
        set ${sql.ref(column)} = jsonb_set(${sql.ref(column)}, ${place}, to_jsonb(${`${owner}/${name}`}::text))
        from website_repositories as bound
        where bound.site_id = work.site_id and bound.github_id = ${id}
        and (bound.owner, bound.name) <> (${owner}, ${name})
        and ${sql.ref(column)} #>> ${place} = bound.owner || '/' || bound.name`.execute(open);
    await open
      .updateTable('repository_access as access')
      .from('website_repositories as bound')
      .set({ owner, name })
      .whereRef('bound.site_id', '=', 'access.site_id')
      .whereRef('bound.owner', '=', 'access.owner')
      .whereRef('bound.name', '=', 'access.name')
      .where('bound.github_id', '=', id)
      .execute();
    await open
      .updateTable('website_repositories')
      .set({ owner, name, ...(!hasShellSigns(branch) && { branch }) })
      .where('github_id', '=', id)
      .execute();
    await open
      .updateTable('skill_sources')
      .set({ owner, name })
      .where('github_id', '=', id)
      .execute();
  });
