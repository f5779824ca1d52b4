/*
 * Lists the accounts that the websites of a workspace share, tells which websites use one, and
 * disconnects it. Reads go through shared_accounts, while deleting goes to connector_accounts and
 * leaves out what belongs to a single person. Each query is bound to the workspace, so an account
 * of another one looks like one that is gone.
 */
import type { WorkspaceAccountCatalogue } from '../../shared/cloud/index.ts';
import type { Database } from '../database/index.ts';
import { Refusal } from '../http/refusal.ts';
import type { Sendable, Services } from '../http/route.ts';
import { type Access, visibleSites } from '../rights/index.ts';
import { connectable, SHARED_SERVICES } from './outside-services.ts';

const accountGone = () =>
  new Refusal(404, 'This account is no longer connected.', 'account_not_found');

/** The accounts that the workspace's websites share. Who is no member uses none of them. */
export async function accountCatalogue(
  services: Services,
  access: Access,
): Promise<Sendable<WorkspaceAccountCatalogue>> {
  const { database, outsideClients } = services;
  // Answered before the database is asked.
  if (access.shared) return { canManage: false, connectors: [] };
  const accounts = await database
    .selectFrom('shared_accounts')
    .select(['id', 'provider', 'label', 'tokens', 'connected_at', 'revision'])
    .where('workspace_id', '=', access.workspaceId)
    .orderBy('label')
    .execute();
  // Goes through the services and not the accounts, so one without an account is listed with an
  // empty list. Whether it is available follows from the same test that beginAttempt makes, which
  // would refuse a sign-in otherwise.
  return {
    canManage: access.connects,
    connectors: Object.keys(SHARED_SERVICES).map((provider) => ({
      provider,
      available: connectable(outsideClients, provider) !== undefined,
      accounts: accounts
        .filter((account) => account.provider === provider)
        .map(({ id, label, tokens, connected_at, revision }) => ({
          id,
          label,
          status: statusOf(services, tokens),
          connectedAt: connected_at,
          revision,
        })),
    })),
  };
}

/** Tokens whose key is lost are worth as little as none. */
export const statusOf = ({ secrets }: Pick<Services, 'secrets'>, tokens: string | null) =>
  tokens && secrets.open(tokens) ? 'connected' : 'reconnect';

/** By their names as far as the person may know of them, and how many others there are. */
export async function websitesOfAccount(database: Database, access: Access, accountId: string) {
  const visible = await visibleSites(database, access);
  const websites = await database
    .selectFrom('connector_bindings')
    .innerJoin('shared_accounts', 'shared_accounts.id', 'account_id')
    .innerJoin('websites', 'websites.id', 'site_id')
    .select(['websites.id', 'websites.name'])
    .where('account_id', '=', accountId)
    .where('shared_accounts.workspace_id', '=', access.workspaceId)
    .orderBy('websites.name')
    .execute();
  const known = websites.filter(({ id }) => visible.includes(id));
  // If five websites use the account and the person sees three of them, the answer is three names
  // and 2 others.
  return { websites: known, others: websites.length - known.length };
}

/** The websites keep their notes, and need another account. */
export async function disconnectAccount(
  database: Database,
  workspaceId: string,
  { accountId, revision }: { accountId: string; revision: number },
): Promise<void> {
  // Not run yet. It is sent only when the delete below has matched nothing.
  const ofWorkspace = database
    .selectFrom('shared_accounts')
    .where('id', '=', accountId)
    .where('workspace_id', '=', workspaceId);
  // The revision is compared within the delete itself, so an account connected again since the
  // person saw it is not removed by an outdated request.
  const gone = await database
    .deleteFrom('connector_accounts')
    .where('id', '=', accountId)
    .where('user_id', 'is', null)
    .where('workspace_id', '=', workspaceId)
    .where('revision', '=', revision)
    .returning('id')
    .executeTakeFirst();
  if (gone) return;
  // Tells the two reasons apart: no such account gives 404, and one with another revision gives
  // 409.
  if (!(await ofWorkspace.select('id').executeTakeFirst())) throw accountGone();
  throw new Refusal(409, 'This account changed. Review it and try again.', 'revision_conflict');
}

/** An account of the workspace that a website may use. */
export async function accountOf(
  database: Database,
  workspaceId: string,
  { accountId, provider }: { accountId: string; provider: string },
) {
  // The tokens come as they are stored and may be null, so having the account does not mean that
  // it can be used. statusOf tells that.
  const account = await database
    .selectFrom('shared_accounts')
    .select(['id', 'provider', 'label', 'tokens'])
    .where('id', '=', accountId)
    .where('provider', '=', provider)
    .where('workspace_id', '=', workspaceId)
    .executeTakeFirst();
  if (!account) throw accountGone();
  return account;
}
