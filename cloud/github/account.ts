import type { Context } from 'hono';
import { hashOf } from '../../shared/hash.ts';
import type { Database } from '../database/index.ts';

/** The GitHub account whose name and key a program or browser has sent. */
export async function signedInAccount(database: Database, context: Context) {
  const [, encoded = ''] = /^Basic (\S+)$/i.exec(context.req.header('authorization') ?? '') ?? [];
  const [, login = '', key = ''] =
    /^([^:]*):(.+)$/.exec(Buffer.from(encoded, 'base64').toString()) ?? [];
  if (!key) return undefined;
  const account = await database
    .selectFrom('github_accounts')
    .select('login')
    .where('login', '=', login.toLowerCase())
    .where('key_hash', '=', hashOf(key))
    .executeTakeFirst();
  return account?.login;
}

export const askForAccount = (context: Context) =>
  context.text('Sign in with your GitHub user name and its key.\n', 401, {
    'WWW-Authenticate': 'Basic realm="GitHub"',
  });
