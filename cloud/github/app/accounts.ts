import { inTurn } from '../../base/one-at-a-time.ts';
import type { Secrets } from '../../base/secrets.ts';
import { type Database, transaction } from '../../database/index.ts';
import { Refusal } from '../../http/refusal.ts';
import { NOT_CONNECTED } from '../sentences.ts';
import {
  type GitHubClient,
  isStatus,
  unlessMissing,
  unlessRefused,
  wantsSingleSignOn,
} from './client.ts';

export interface GitHubStore {
  database: Database;
  secrets: Secrets;
  client: GitHubClient;
}

/** What a person's account gives us access with. A refresh token works once. */
interface Tokens {
  access: string;
  refresh?: string | undefined;
  endsAt?: number | undefined;
}

/** An access that ends this soon could end on the way. */
const SOON = 60_000;
const EXPIRED =
  'Your GitHub sign-in has expired or was revoked. Open Settings > Connections and reconnect GitHub to restore access.';

/** Never a 401, which would end the person's session here. */
const signInAgain = () => new Refusal(403, EXPIRED, 'github_authorization_required');

interface Authentication {
  token: string;
  refreshToken?: string;
  expiresAt?: string;
}

export const tokensOf = ({ token, refreshToken, expiresAt }: Authentication): Tokens => ({
  access: token,
  refresh: refreshToken,
  endsAt: expiresAt ? Date.parse(expiresAt) : undefined,
});

/** An account at GitHub whose person has let the App in. */
export interface GitHubAccount {
  id: string;
  login: string;
  tokens: Tokens;
}

/** The account by which a person works at GitHub from now on. */
export const saveAccount = (
  { database, secrets }: Pick<GitHubStore, 'database' | 'secrets'>,
  userId: string,
  { id, login, tokens }: GitHubAccount,
) =>
  transaction(database, async (open) => {
    const row = { account_id: id, login, tokens: secrets.seal(JSON.stringify(tokens)) };
    await open
      .insertInto('github_connections')
      .values({ user_id: userId, ...row })
      .onConflict((known) => known.column('user_id').doUpdateSet(row))
      .execute();
    await open.updateTable('users').set({ github_login: login }).where('id', '=', userId).execute();
  });

export const connectionOf = ({ database }: Pick<GitHubStore, 'database'>, userId: string) =>
  database
    .selectFrom('github_connections')
    .selectAll()
    .where('user_id', '=', userId)
    .executeTakeFirst();

/**
 * Does something at GitHub in the name of a person, with their own token. When GitHub has ended their access, this is
 * where it is noticed: they have to connect their account again.
 */
export async function inNameOf<Answer>(
  store: GitHubStore,
  userId: string,
  work: (token: string) => Promise<Answer>,
): Promise<Answer | undefined> {
  const attempt = (token: string) =>
    unlessMissing(
      work(token).catch((error) => {
        if (wantsSingleSignOn(error)) throw signInAgain();
        throw error;
      }),
    );
  const { access, endsAt } = await openTokens(store, userId);
  const isOver = endsAt !== undefined && endsAt - SOON < Date.now();
  const token = isOver ? await renewed(store, userId, access) : access;
  try {
    return await attempt(token);
  } catch (error) {
    if (!isStatus(error, 401)) throw error;
  }
  const next = await renewed(store, userId, token);
  try {
    return await attempt(next);
  } catch (error) {
    if (!isStatus(error, 401)) throw error;
    await forget(store, userId, next);
    throw signInAgain();
  }
}

/** Two renewals at the same time would end the access. */
const renewed = (store: GitHubStore, userId: string, ended: string) =>
  inTurn(store.database, `GitHub access of ${userId}`, () => renew(store, userId, ended));

async function renew(store: GitHubStore, userId: string, ended: string): Promise<string> {
  const { access, refresh, sealed } = await openTokens(store, userId);
  // Somebody else has renewed it, or the person has connected their account again.
  if (access !== ended) return access;
  if (!refresh) {
    await forget(store, userId, ended);
    throw signInAgain();
  }
  const renewal = await unlessRefused(store.client.sign.refreshToken({ refreshToken: refresh }));
  if (!renewal) {
    await forget(store, userId, ended);
    throw signInAgain();
  }
  const next = tokensOf(renewal.authentication);
  await store.database
    .updateTable('github_connections')
    .set({ tokens: store.secrets.seal(JSON.stringify(next)) })
    .where('user_id', '=', userId)
    .where('tokens', '=', sealed)
    .execute();
  return next.access;
}

async function openTokens({ database, secrets }: GitHubStore, userId: string) {
  const connection = await connectionOf({ database }, userId);
  if (!connection) throw new Refusal(403, NOT_CONNECTED, 'github_authorization_required');
  const sealed = connection.tokens;
  const text = sealed && secrets.open(sealed);
  if (!text) throw signInAgain();
  return { ...(JSON.parse(text) as Tokens), sealed };
}

/** Only while they are those that were refused: the person may just have connected their account again. */
async function forget(store: GitHubStore, userId: string, refused: string) {
  const { access, sealed } = await openTokens(store, userId);
  if (access !== refused) return;
  await store.database
    .updateTable('github_connections')
    .set({ tokens: null })
    .where('user_id', '=', userId)
    .where('tokens', '=', sealed)
    .execute();
}
