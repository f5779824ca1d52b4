import { randomBytes } from 'node:crypto';
import type { Secrets } from '../base/secrets.ts';
import type { Database } from '../database/index.ts';

const SEALED = 'sealed-signing-secret';
/** Builds before this one know only the secret in plain text. Whoever has that makes themselves anybody's session. */
const PLAIN = 'signing-secret';
/** So long an update may still lead back to such a build. */
const WAY_BACK = 15 * 60_000;

/**
 * Signs the session cookies. It is made once for each database, so that sessions outlive a restart, and lies there under
 * the server key, so that a copy of the database opens none.
 */
export async function signingSecret(database: Database, secrets: Secrets): Promise<string> {
  const plain = await database
    .selectFrom('service_settings')
    .select('value')
    .where('name', '=', PLAIN)
    .executeTakeFirst();
  const known = await database
    .selectFrom('service_settings')
    .select(['name', 'value'])
    .where('name', 'like', `${SEALED}%`)
    .orderBy('name')
    .execute();
  const opened = known.map(({ value }) => secrets.open(value)).find(Boolean);
  if (opened && (!plain || plain.value === opened)) return opened;

  const value = secrets.seal(plain?.value ?? randomBytes(32).toString('hex'));
  // What another key has sealed stays: with that key, everybody is signed in again.
  const name = plain || !known.length ? SEALED : `${SEALED}-${known.length + 1}`;
  await database
    .insertInto('service_settings')
    .values({ name, value })
    .onConflict((conflict) =>
      // Another instance that starts on a new database at the same time has made one, too.
      plain ? conflict.column('name').doUpdateSet({ value }) : conflict.column('name').doNothing(),
    )
    .execute();
  if (known.length && !opened) console.error(NOT_OPENED);
  return signingSecret(database, secrets);
}

const NOT_OPENED =
  'The server key does not open what signs the sessions, so everybody has to sign in again. They stay signed in if you add the former key to TRELLANE_SERVER_KEY.';

/** Answers what removes, once no former build runs any more, all that those have left open in the database. */
export function plainSecrets(database: Database) {
  let lastNeeded = Date.now();
  return async () => {
    const former = await database
      .selectFrom('service_instances')
      .select('id')
      .where('seals_secrets', '=', false)
      .executeTakeFirst();
    if (former) lastNeeded = Date.now();
    if (Date.now() - lastNeeded < WAY_BACK) return;
    await database.deleteFrom('service_settings').where('name', '=', PLAIN).execute();
    await database
      .updateTable('app_operations')
      .set({ outcome: null })
      .where('outcome', 'is not', null)
      .execute();
  };
}
