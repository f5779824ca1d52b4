import type { Context } from 'hono';
import { hashOf } from '../../../shared/hash.ts';
import type { Database } from '../../database/index.ts';

/** The account whose name and key a program or browser has sent, and whose it is. */
export async function signedInAccount(database: Database, context: Context) {
  const [, encoded = ''] = /^Basic (\S+)$/i.exec(context.req.header('authorization') ?? '') ?? [];
  const [, login = '', key = ''] =
    /^([^:]*):(.+)$/.exec(Buffer.from(encoded, 'base64').toString()) ?? [];
  if (!key) return undefined;
  return database
    .selectFrom('github_accounts')
    .select(['login', 'user_id'])
    .where('login', '=', login.toLowerCase())
    .where('key_hash', '=', hashOf(key))
    .executeTakeFirst();
}

export const askForAccount = (context: Context) =>
  context.text('Sign in with your GitHub user name and its key.\n', 401, {
    'WWW-Authenticate': 'Basic realm="GitHub"',
  });
