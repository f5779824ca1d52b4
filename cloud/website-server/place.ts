import { createHash } from 'node:crypto';
import { z } from 'zod';
import type { Database, Row } from '../database/index.ts';
import type { Secrets } from '../secrets.ts';

const secret = z.union([z.object({ privateKey: z.string() }), z.object({ password: z.string() })]);
export type ServerSecret = z.infer<typeof secret>;

/** How the service signs in to a server. */
export interface ServerSignIn {
  hostname: string;
  port: number;
  username: string;
  /** Of the server's key, as a person has confirmed it. */
  fingerprint: string;
  secret: ServerSecret;
}

/** Where a website lies: the server's own folder of it, and the PHP that runs it there. */
export interface ServerPlace {
  signIn: ServerSignIn;
  folder: string;
  php: string;
}

type Sealed = { connection: Row<'hostings'>['connection']; sealed: string };

/** Nothing while no person has confirmed the server's identity. */
function signInOf(secrets: Secrets, found: Sealed | undefined): ServerSignIn | undefined {
  const { ssh } = found?.connection ?? {};
  if (!found || !ssh?.fingerprint) return;
  const { hostname, port, username, fingerprint } = ssh;
  return {
    hostname,
    port,
    username,
    fingerprint,
    secret: secret.parse(JSON.parse(secrets.open(found.sealed))),
  };
}

/** The verified server of a hosting, in the folder where its login begins. */
export async function serverOfHosting(
  { database, secrets }: { database: Database; secrets: Secrets },
  hostingId: string,
): Promise<ServerPlace | undefined> {
  const found = await database
    .selectFrom('hostings')
    .innerJoin('hosting_secrets', 'hosting_id', 'hostings.id')
    .select(['connection', 'sealed'])
    .where('hostings.id', '=', hostingId)
    .where('status', '=', 'verified')
    .executeTakeFirst();
  const signIn = signInOf(secrets, found);
  return signIn && { signIn, folder: '.', php: '' };
}

/** The verified server of a website; nothing while there is none that the service may sign in to. */
export async function serverOf(
  { database, secrets }: { database: Database; secrets: Secrets },
  siteId: string,
): Promise<ServerPlace | undefined> {
  const found = await database
    .selectFrom('websites')
    .innerJoin('hostings', 'hostings.id', 'websites.hosting_id')
    .innerJoin('hosting_secrets', 'hosting_secrets.hosting_id', 'hostings.id')
    .select([
      'hostings.connection',
      'hosting_secrets.sealed',
      'websites.verification',
      'websites.connection as site',
    ])
    .where('websites.id', '=', siteId)
    .where('websites.status', '!=', 'disabled')
    .where('hostings.status', '=', 'verified')
    .executeTakeFirst();
  const folder = found?.verification.sitePath;
  const signIn = signInOf(secrets, found);
  return found && folder && signIn
    ? { signIn, folder, php: found.site.phpBinary ?? '' }
    : undefined;
}

/** What the service signs in to a hosting's server with. */
export async function serverSecretOf(
  { database, secrets }: { database: Database; secrets: Secrets },
  hostingId: string,
): Promise<ServerSecret | undefined> {
  const found = await database
    .selectFrom('hosting_secrets')
    .select('sealed')
    .where('hosting_id', '=', hostingId)
    .executeTakeFirst();
  return found && secret.parse(JSON.parse(secrets.open(found.sealed)));
}

export const saveServerSecret = (
  { database, secrets }: { database: Database; secrets: Secrets },
  hostingId: string,
  value: ServerSecret,
) => {
  const sealed = secrets.seal(JSON.stringify(value));
  return database
    .insertInto('hosting_secrets')
    .values({ hosting_id: hostingId, sealed })
    .onConflict((conflict) => conflict.column('hosting_id').doUpdateSet({ sealed }))
    .execute();
};

/** As SSH programs show it. */
export const fingerprintOf = (key: Buffer) =>
  `SHA256:${createHash('sha256').update(key).digest('base64').replace(/=+$/, '')}`;
