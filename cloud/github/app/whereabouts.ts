import type { RepositoryPlace } from '../repository-host.ts';
import { type GitHubClient, isStatus, unlessMissing } from './client.ts';

/** Where a repository is at GitHub at the moment, and how the App reads it. */
export interface Whereabouts {
  id: string;
  owner: string;
  name: string;
  /** The default one. */
  branch: string;
  /** Nobody may change it any more. */
  isArchived: boolean;
  /** Opens this repository alone. */
  token: string;
}

const MINUTE = 60_000;

/**
 * Finds repositories by GitHub's own id: since they were noted they may have been renamed or given to somebody else, and
 * their old name may be another one's now. Nothing where the App is not installed for it any more.
 */
export function createWhereabouts(
  { app, asApp, installation }: GitHubClient,
  note: (found: Whereabouts) => Promise<void>,
) {
  const known = new Map<string, { at: number; found: Promise<Whereabouts | undefined> }>();

  async function look({ owner, name, github_id }: RepositoryPlace) {
    const named = await unlessMissing(app.rest.apps.getRepoInstallation({ owner, repo: name }));
    const place = named && (await enter(named.data.id, github_id));
    if (place) return place;
    // Somebody else may have taken the name since. This is where GitHub leads from former names.
    const all = await asApp();
    const moved = await unlessMissing(
      all.request('GET /repositories/{github_id}/installation', { github_id }),
    );
    return moved && moved.data.id !== named?.data.id ? enter(moved.data.id, github_id) : undefined;
  }

  /** Finds the repository in an installation, which is nothing where that is suspended or does not reach it. */
  async function enter(installationId: number, github_id: string | null) {
    const access = await unlessMissing(
      app.rest.apps
        .createInstallationAccessToken({
          installation_id: installationId,
          repository_ids: [Number(github_id)],
          permissions: { contents: 'read', metadata: 'read' },
        })
        .catch((error) => {
          if (isStatus(error, 422)) return undefined;
          throw error;
        }),
    );
    if (!access) return;
    const { token } = access.data;
    const reached = await unlessMissing(
      installation(token).rest.apps.listReposAccessibleToInstallation(),
    );
    const found = reached?.data.repositories.find(({ id }) => String(id) === github_id);
    if (!found) return;
    const place = {
      id: String(found.id),
      owner: found.owner.login,
      name: found.name,
      branch: found.default_branch,
      isArchived: Boolean(found.archived || found.disabled),
      token,
    };
    await note(place);
    return place;
  }

  return async (repository: RepositoryPlace): Promise<Whereabouts | undefined> => {
    const id = repository.github_id ?? '';
    const last = known.get(id);
    if (last && Date.now() - last.at < MINUTE) return last.found;
    const found = look(repository);
    known.set(id, { at: Date.now(), found });
    // Whoever has just put it right at GitHub is not told of the past.
    const forget = () => known.delete(id);
    found.then((place) => place || forget(), forget);
    return found;
  };
}
