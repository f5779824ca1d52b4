import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { sql } from 'kysely';
import type { Database } from '../../database/index.ts';
import { Refusal } from '../../http/refusal.ts';
import { atLeast, readAccess } from '../../rights/index.ts';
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
 * it is this person's. What was made for a workspace is its owners'; whoever has made it works there as long as they may
 * work on its website.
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
  const reached = await Promise.all(
    found.map(async ({ user_id, access, workspace_id, role, ...repository }) => {
      const hasMade = user_id === userId;
      const isOwn = workspace_id ? role === 'owner' : hasMade;
      const mayWrite =
        isOwn ||
        (hasMade && workspace_id && (await worksWith(database, userId, repository, workspace_id)));
      const granted = mayWrite ? ('write' as const) : access;
      return granted
        ? [{ ...repository, github_id: null, branch: 'main', isOwn, access: granted }]
        : [];
    }),
  );
  return reached.flat();
}

/** Whether somebody may work on a website that has this repository, or could choose it for one while none has it. */
async function worksWith(
  database: Database,
  userId: string,
  { owner, name }: RepositoryName,
  workspaceId: string,
): Promise<boolean> {
  const access = await readAccess(database, workspaceId, userId);
  if (!access) return false;
  const sites = await database
    .selectFrom('website_repositories as bound')
    .innerJoin('websites', 'websites.id', 'bound.site_id')
    .select(['websites.id', 'hosting_id'])
    .where('websites.workspace_id', '=', workspaceId)
    .where('github_id', 'is', null)
    .where(sql`lower(bound.owner)`, '=', owner)
    .where(sql`lower(bound.name)`, '=', name)
    .execute();
  return sites.length
    ? sites.some((site) => atLeast(access.toSite(site), 'operate'))
    : !access.shared && access.edits;
}
