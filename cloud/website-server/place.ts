import { createHash } from 'node:crypto';
import { z } from 'zod';
import { ownAccesses } from '../../shared/cloud/index.ts';
import type { Secrets } from '../base/secrets.ts';
import type { Database, Row } from '../database/index.ts';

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
  /** The sign-in reaches this website alone. */
  isOwn?: boolean;
}

type Saved = Pick<Row<'hostings'>, 'connection' | 'status'> &
  Pick<Row<'hosting_secrets'>, 'sealed' | 'server_id'>;

/** Nothing while the server is not verified, or no person has confirmed its identity. */
function signInOf(secrets: Secrets, found: Saved | undefined): ServerSignIn | undefined {
  if (!found) return;
  const { connection, status, server_id } = found;
  const access = server_id ? ownAccesses(connection)[server_id] : connection.ssh;
  const isVerified = server_id ? access?.verifiedAt : status === 'verified';
  if (!isVerified || !access?.fingerprint) return;
  const { hostname, port, username, fingerprint } = access;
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
    .select(['connection', 'status', 'sealed', 'server_id'])
    .where('hostings.id', '=', hostingId)
    .where('server_id', 'is', null)
    .executeTakeFirst();
  const signIn = signInOf(secrets, found);
  return signIn && { signIn, folder: '.', php: '' };
}

/** The verified server of a website, by the website's own login where it has one. */
export async function serverOf(
  services: { database: Database; secrets: Secrets },
  siteId: string,
): Promise<ServerPlace | undefined> {
  const server = await sharedServerOf(services, siteId);
  const key = await services.database
    .selectFrom('website_keys')
    .select(['username', 'sealed'])
    .where('site_id', '=', siteId)
    .where('state', '=', 'verified')
    .executeTakeFirst();
  if (!server || !key?.username || !key.sealed) return server;
  const secret = { privateKey: services.secrets.open(key.sealed) };
  return { ...server, signIn: { ...server.signIn, username: key.username, secret }, isOwn: true };
}

/**
 * The verified server of a website, by the access that it may share with others; nothing while there is none that the
 * service may sign in to. A server's own access comes before its hosting's. A disabled website is reached only to tidy up.
 */
export async function sharedServerOf(
  { database, secrets }: { database: Database; secrets: Secrets },
  siteId: string,
  { evenDisabled = false } = {},
): Promise<ServerPlace | undefined> {
  const found = await database
    .selectFrom('websites')
    .innerJoin('hostings', 'hostings.id', 'websites.hosting_id')
    .leftJoin('site_environments', 'site_environments.site_id', 'websites.id')
    .innerJoin('hosting_secrets', (join) =>
      join
        .onRef('hosting_secrets.hosting_id', '=', 'hostings.id')
        .on(({ or, eb, ref }) =>
          or([
            eb('hosting_secrets.server_id', 'is', null),
            eb('hosting_secrets.server_id', '=', ref('site_environments.server_id')),
          ]),
        ),
    )
    .select([
      'hostings.connection',
      'hostings.status',
      'hosting_secrets.sealed',
      'hosting_secrets.server_id',
      'websites.verification',
      'websites.connection as site',
    ])
    .where('websites.id', '=', siteId)
    .where('websites.status', '!=', evenDisabled ? '' : 'disabled')
    .orderBy('hosting_secrets.server_id', (order) => order.asc().nullsLast())
    .executeTakeFirst();
  const folder = found?.verification.sitePath;
  const signIn = signInOf(secrets, found);
  return found && folder && signIn
    ? { signIn, folder, php: found.site.phpBinary ?? '' }
    : undefined;
}

/** What the service signs in with, by a hosting's own access or by that of one of its servers. */
export async function serverSecretOf(
  { database, secrets }: { database: Database; secrets: Secrets },
  hostingId: string,
  serverId: string | null = null,
): Promise<ServerSecret | undefined> {
  const found = await database
    .selectFrom('hosting_secrets')
    .select('sealed')
    .where('hosting_id', '=', hostingId)
    .where('server_id', 'is not distinct from', serverId)
    .executeTakeFirst();
  return found && secret.parse(JSON.parse(secrets.open(found.sealed)));
}

export const saveServerSecret = (
  { database, secrets }: { database: Database; secrets: Secrets },
  hostingId: string,
  value: ServerSecret,
  /** Of the one server that has its own access. */
  serverId: string | null = null,
) => {
  const sealed = secrets.seal(JSON.stringify(value));
  return database
    .insertInto('hosting_secrets')
    .values({ hosting_id: hostingId, server_id: serverId, sealed })
    .onConflict((conflict) => conflict.columns(['hosting_id', 'server_id']).doUpdateSet({ sealed }))
    .execute();
};

/** As SSH programs show it. */
export const fingerprintOf = (key: Buffer) =>
  `SHA256:${createHash('sha256').update(key).digest('base64').replace(/=+$/, '')}`;
