import { type AnswerOf, type handOverRequests, MANAGERS } from '../../shared/cloud/index.ts';
import type { Database } from '../database/index.ts';
import {
  boundRepository,
  gitHubLogin,
  rememberAccess,
  type Store,
  websiteSource,
} from '../github/index.ts';
import { isAnswer, notFound, Refusal } from '../http/refusal.ts';

/** The window says more about it. */
const UNVERIFIED =
  'Connect your own GitHub account and verify access to the prepared repository before starting work.';

/**
 * The workspace's websites that were prepared for the people who work on them now, and how far this person is with the
 * repository of each. Our support has prepared them, and is led through nothing.
 */
export async function handedOverTo(database: Database, workspace: string, userId: string) {
  const websites = await database
    .selectFrom('handed_over_websites as website')
    .innerJoin('websites', 'websites.id', 'website.site_id')
    .select(['website.site_id', 'website.owner', 'website.name'])
    .where('website.workspace_id', '=', workspace)
    .where(({ not, exists, selectFrom }) =>
      not(
        exists(
          selectFrom('members')
            .select('role')
            .whereRef('members.workspace_id', '=', 'website.workspace_id')
            .where('members.user_id', '=', userId)
            .where('role', '=', 'support'),
        ),
      ),
    )
    .orderBy('websites.created_at')
    .execute();
  if (!websites.length) return [];
  // Planned together with the above, this would take the database longer than a whole snapshot.
  const own = await database
    .selectFrom('current_repository_access')
    .select(['site_id', 'state'])
    .where('user_id', '=', userId)
    .execute();
  const states = new Map(own.map(({ site_id, state }) => [site_id, state]));
  return websites.map((website) => ({ ...website, state: states.get(website.site_id) ?? null }));
}

/** Those on which nobody works for the person yet. */
export async function closedWebsites(database: Database, workspace: string, userId: string) {
  const websites = await handedOverTo(database, workspace, userId);
  return new Set(
    websites.filter(({ state }) => state !== 'verified').map(({ site_id }) => site_id),
  );
}

interface Work {
  workspaceId: string;
  siteId: string;
  userId: string;
}

/** Before anything is done on a website for a person: where it was handed over, their account has to reach its code. */
export async function demandRepositoryAccess(database: Database, work: Work) {
  const closed = await closedWebsites(database, work.workspaceId, work.userId);
  if (closed.has(work.siteId)) throw new Refusal(403, UNVERIFIED);
}

/** Looks whether the person's GitHub account may write to the website's repository, and remembers it. */
export async function verifyRepositoryAccess(store: Store, siteId: string, userId: string) {
  const { database } = store;
  try {
    await websiteSource(store, siteId, userId, 'write');
  } catch (reason) {
    if (isAnswer(reason))
      await database
        .deleteFrom('repository_access')
        .where('site_id', '=', siteId)
        .where('user_id', '=', userId)
        .where('state', '=', 'verified')
        .execute();
    throw reason;
  }
  await rememberAccess(database, {
    ...(await lookedAt(store, siteId, userId)).seen,
    state: 'verified',
  });
}

/** Lets the repository's administrator know that the person wants to write to it. */
export async function requestRepositoryAccess(store: Store, siteId: string, userId: string) {
  const { seen, bound } = await lookedAt(store, siteId, userId);
  const isThere = (await store.github.reach(userId, bound))?.access === 'write';
  await rememberAccess(store.database, { ...seen, state: isThere ? 'verified' : 'requested' });
}

async function lookedAt(store: Store, siteId: string, userId: string) {
  const bound = await boundRepository(store.database, siteId);
  if (!bound) throw notFound('repository');
  const { owner, name } = bound;
  const login = await gitHubLogin(store, userId);
  return { bound, seen: { site_id: siteId, user_id: userId, login, owner, name } };
}

/**
 * The requests that wait for a person: those for their own repositories. Where nobody here has the administrator's
 * account, the workspace's owner and admins learn whom to ask.
 */
export async function waitingRequests(
  { database, github }: Store,
  userId: string,
): Promise<AnswerOf<typeof handOverRequests.waiting>['requests']> {
  const waiting = await database
    .selectFrom('current_repository_access as request')
    .innerJoin('handed_over_websites as place', 'place.site_id', 'request.site_id')
    .innerJoin('websites', 'websites.id', 'request.site_id')
    .innerJoin('workspaces', 'workspaces.id', 'place.workspace_id')
    .leftJoin('repository_stewards as steward', 'steward.site_id', 'request.site_id')
    .select(['request.login', 'place.owner', 'place.name', 'place.github_id'])
    .select(['websites.name as website', 'workspaces.name as workspace'])
    .where('request.state', '=', 'requested')
    // Whoever has left the workspace since waits for nothing there.
    .where(({ or, exists, selectFrom }) =>
      or([
        exists(
          selectFrom('current_members as member')
            .select('role')
            .whereRef('member.workspace_id', '=', 'place.workspace_id')
            .whereRef('member.user_id', '=', 'request.user_id'),
        ),
        exists(
          selectFrom('resource_grants as grant')
            .select('grant.id')
            .whereRef('grant.workspace_id', '=', 'place.workspace_id')
            .whereRef('grant.user_id', '=', 'request.user_id'),
        ),
      ]),
    )
    .where(({ or, eb, and, exists, selectFrom }) =>
      or([
        eb('steward.user_id', '=', userId),
        and([
          eb('steward.user_id', 'is', null),
          exists(
            selectFrom('current_members as manager')
              .select('role')
              .whereRef('manager.workspace_id', '=', 'place.workspace_id')
              .where('manager.user_id', '=', userId)
              .where('role', 'in', MANAGERS),
          ),
        ]),
      ]),
    )
    .orderBy('website')
    .orderBy('request.login')
    .execute();
  return waiting.map(({ login, owner, name, github_id, website, workspace }) => ({
    login,
    repository: `${owner}/${name}`,
    website,
    workspace,
    steward: owner,
    accessPage: github.accessPage({ owner, name, github_id }),
  }));
}
