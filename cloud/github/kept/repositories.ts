import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { Database } from '../../database/index.ts';
import { Refusal } from '../../http/refusal.ts';
import { prepareFolder } from '../git.ts';
import type { ReachedRepository, RepositoryName } from '../repository-host.ts';

/** What the repositories that the service keeps itself are found with. */
export interface Keeping {
  database: Database;
  /** The address of the service as people reach it. */
  origin: string;
  folder: string;
  /** Whose session a browser has. */
  userOf(headers: Headers): Promise<{ id: string } | null>;
}

/** Upper and lower case don't tell repositories apart. */
export const written = ({ owner, name }: RepositoryName): RepositoryName => ({
  owner: owner.toLowerCase(),
  name: name.toLowerCase(),
});

/** From the folder of all of them. */
export const folderOf = (repository: RepositoryName) => {
  const { owner, name } = written(repository);
  return join(owner, `${name}.git`);
};

/** Those that should be there, and are not. */
export async function missingFolders({ database, folder }: Keeping): Promise<string[]> {
  const known = await database
    .selectFrom('github_repositories')
    .select(['owner', 'name'])
    .execute();
  return known.map(folderOf).filter((repository) => !existsSync(join(folder, repository)));
}

export async function createKept(
  { database, folder }: Keeping,
  login: string,
  repository: RepositoryName,
  workspaceId?: string,
): Promise<ReachedRepository> {
  const named = written(repository);
  if (named.owner !== login.toLowerCase())
    throw new Refusal(400, `Name the new repository below your own account: ${login}/name.`);
  await prepareFolder(join(folder, folderOf(named)));
  const added = await database
    .insertInto('github_repositories')
    .values({ ...named, workspace_id: workspaceId ?? null })
    .onConflict((conflict) => conflict.doNothing())
    .returning('name')
    .executeTakeFirst();
  if (!added) throw new Refusal(409, 'This account already has a repository of that name.');
  return { ...named, github_id: null, branch: 'main', access: 'write' };
}

/**
 * Those that a person has of their own, and those that others share with a name of theirs, from when it was confirmed that
 * it is this person's. What was made for a workspace is its owners'; whoever has made it works there as long as they belong
 * to it.
 */
export async function keptFor(
  database: Database,
  userId: string,
  only?: RepositoryName,
): Promise<(ReachedRepository & { isOwn: boolean })[]> {
  const found = await database
    .selectFrom('github_repositories as repository')
    .innerJoin('github_accounts as account', 'account.login', 'repository.owner')
    .leftJoin('github_collaborators as other', (join) =>
      join
        .onRef('other.owner', '=', 'repository.owner')
        .onRef('other.name', '=', 'repository.name')
        .on('other.user_id', '=', userId),
    )
    .leftJoin('current_members as member', (join) =>
      join
        .onRef('member.workspace_id', '=', 'repository.workspace_id')
        .on('member.user_id', '=', userId),
    )
    .select(['repository.owner', 'repository.name', 'account.user_id', 'access'])
    .select(['repository.workspace_id', 'member.role'])
    .select(({ exists, selectFrom }) =>
      exists(
        selectFrom('resource_grants')
          .select('resource_grants.id')
          .whereRef('resource_grants.workspace_id', '=', 'repository.workspace_id')
          .where('resource_grants.user_id', '=', userId)
          .where('resource_grants.access', '=', 'operate'),
      ).as('is_guest'),
    )
    .where(({ or, eb }) =>
      or([
        eb('account.user_id', '=', userId),
        eb('member.role', '=', 'owner'),
        eb('access', 'is not', null),
      ]),
    )
    .$if(only !== undefined, (query) => {
      const { owner, name } = written(only as RepositoryName);
      return query.where('repository.owner', '=', owner).where('repository.name', '=', name);
    })
    .orderBy('repository.owner')
    .orderBy('repository.name')
    .execute();
  return found.flatMap(({ owner, name, user_id, access, workspace_id, role, is_guest }) => {
    const hasMade = user_id === userId;
    const isOwn = workspace_id ? role === 'owner' : hasMade;
    const mayWrite = isOwn || (hasMade && (role !== null || is_guest));
    const granted = mayWrite ? 'write' : access;
    if (!granted) return [];
    return { owner, name, github_id: null, branch: 'main', isOwn, access: granted };
  });
}
