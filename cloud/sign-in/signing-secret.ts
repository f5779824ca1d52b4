import { randomBytes } from 'node:crypto';
import type { Secrets } from '../base/secrets.ts';
import type { Database } from '../database/index.ts';

const SEALED = 'sealed-signing-secret';

/**
 * Signs the session cookies. It is made once for each database, so that sessions outlive a restart, and lies there under
 * the server key, so that a copy of the database opens none.
 */
export async function signingSecret(database: Database, secrets: Secrets): Promise<string> {
  const known = await database
    .selectFrom('service_settings')
    .select(['name', 'value'])
    .where('name', 'like', `${SEALED}%`)
    .orderBy('name')
    .execute();
  const opened = known.map(({ value }) => secrets.open(value)).find(Boolean);
  if (opened) return opened;

  const value = secrets.seal(randomBytes(32).toString('hex'));
  // What another key has sealed stays: with that key, everybody is signed in again.
  const name = known.length ? `${SEALED}-${known.length + 1}` : SEALED;
  await database
    .insertInto('service_settings')
    .values({ name, value })
    // Another instance that starts on a new database at the same time has made one, too.
    .onConflict((conflict) => conflict.column('name').doNothing())
    .execute();
  if (known.length) console.error(NOT_OPENED);
  return signingSecret(database, secrets);
}

const NOT_OPENED =
  'The server key does not open what signs the sessions, so everybody has to sign in again. They stay signed in if you add the former key to TRELLANE_SERVER_KEY.';
