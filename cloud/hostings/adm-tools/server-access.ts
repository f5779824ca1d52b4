import { randomBytes } from 'node:crypto';
import { setTimeout as pause } from 'node:timers/promises';
import { sql } from 'kysely';
import { type HostingConnection, ownAccesses } from '../../../shared/cloud/index.ts';
import { inTurn } from '../../base/one-at-a-time.ts';
import { type Database, transaction } from '../../database/index.ts';
import type { Services } from '../../http/route.ts';
import {
  NothingStarted,
  type SavedSignIn,
  type ServerSignIn,
  saveServerSecret,
  usableSecretOf,
} from '../../website-server/index.ts';
import { placeKey, signInProblem } from '../own-key.ts';
import { leaveFormerServer, OTHER_IDENTITY, reconnect } from '../saved-access.ts';
import { changeConnection } from '../saved-connection.ts';
import { awaitTrust } from '../server-keys.ts';
import { type AdmAccount, type AdmToolsApi, AdmToolsProblem, NewPasswordNeeded } from './api.ts';

/** A new password is taken a while after it was set. */
const ATTEMPTS = 8;
const BETWEEN = 3000;

const NO_LOGIN =
  'ADM Tools did not return a usable SSH login for this hosting account. The API connection alone does not grant server access.';
const NOT_PREPARED = 'ADM Tools could not prepare secure website access. Try again.';

interface OpenAccount {
  services: Services;
  hostingId: string;
  /** Whether a person has allowed what cuts off other workspaces. */
  newPassword: boolean;
  account: AdmAccount;
  api: AdmToolsApi;
}

interface AccountServer<SignIn = SavedSignIn> {
  serverId: string;
  signIn: SignIn;
}

/**
 * The server of a hosting account, signed in to with the service's own key. Only where no access works that the
 * workspace has saved, the account gets a new password, over which the key is placed; a server that takes no keys keeps
 * the password. Two websites of one account must not set it against each other, whichever hosting they belong to.
 */
export const serverOfAccount = (place: OpenAccount): Promise<AccountServer> =>
  inTurn(place.services.database, `server of ADM Tools account ${place.account.id}`, async () => {
    const { serverId, signIn } = await prepare(place);
    const saved = { ...signIn, savedAt: { hostingId: place.hostingId, serverId } };
    void reconnect(place.services, saved);
    return { serverId, signIn: saved };
  });

async function prepare(place: OpenAccount): Promise<AccountServer<ServerSignIn>> {
  const { services, hostingId, account } = place;
  if (!account.ssh) throw new AdmToolsProblem(NO_LOGIN);
  const { host: hostname, port, login: username } = account.ssh;
  const serverId = await serverRecord(place, hostname);
  const fingerprint = await services.servers.identityOf({ hostname, port });
  if (!fingerprint) throw new AdmToolsProblem(NOT_PREPARED);
  const known = await knownAccess(place, serverId);
  if (known && known.fingerprint !== fingerprint) {
    const shown = { ...known, hostname, port, username, pendingFingerprint: fingerprint };
    await awaitTrust(services.database, hostingId, serverId, shown);
    throw new AdmToolsProblem(OTHER_IDENTITY);
  }
  const address = { hostname, port, username, fingerprint };
  const saved = await usableSecretOf(services, hostingId, serverId);
  if (saved) {
    const signIn = { ...address, secret: saved };
    if (await isLetIn(services, signIn)) {
      const { pendingFingerprint: _, ...access } = { ...known, ...address };
      await transaction(services.database, (open) => keep(open, place, serverId, access));
      return { serverId, signIn };
    }
  }
  const others = await accessesElsewhere(place, address);
  for (const { isOwnWorkspace, publicKey, secret } of others) {
    const signIn = { ...address, secret };
    if (!isOwnWorkspace || !(await isLetIn(services, signIn))) continue;
    await transaction(services.database, async (database) => {
      await saveServerSecret({ ...services, database }, hostingId, secret, serverId);
      await keep(database, place, serverId, { ...address, ...(publicKey && { publicKey }) });
    });
    return { serverId, signIn };
  }
  const cutsOff = others.some(
    ({ isOwnWorkspace, secret }) => !isOwnWorkspace && 'password' in secret,
  );
  if (cutsOff && !place.newPassword) throw new NewPasswordNeeded();
  const signIn = await withNewPassword(place, address);
  const key = await placeKey(services, signIn);
  const secret = key ? { privateKey: key.private } : signIn.secret;
  await transaction(services.database, async (database) => {
    await saveServerSecret({ ...services, database }, hostingId, secret, serverId);
    await keep(database, place, serverId, { ...address, ...(key && { publicKey: key.public }) });
  });
  return { serverId, signIn: { ...address, secret } };
}

/** By which other hostings work on the same server account. */
async function accessesElsewhere(
  { services, hostingId }: OpenAccount,
  { hostname, port, username, fingerprint }: Omit<ServerSignIn, 'secret'>,
) {
  const { database } = services;
  const { workspace_id } = await database
    .selectFrom('hostings')
    .select('workspace_id')
    .where('id', '=', hostingId)
    .executeTakeFirstOrThrow();
  const place = JSON.stringify({ hostname, port, username, fingerprint });
  const hostings = await database
    .selectFrom('hostings')
    .select(['id', 'workspace_id', 'connection'])
    .where('id', '!=', hostingId)
    .where(
      sql<boolean>`jsonb_path_exists(connection, '$.** ? (@.hostname == $hostname && @.port == $port
        && @.username == $username && @.fingerprint == $fingerprint)', ${place}::jsonb)`,
    )
    .execute();
  const accesses = hostings.flatMap(({ id, connection, ...hosting }) =>
    [[null, connection.ssh] as const, ...Object.entries(ownAccesses(connection))]
      .filter(
        ([, access]) =>
          access?.verifiedAt && access.username === username && access.hostname === hostname,
      )
      .map(([server, access]) => ({
        id,
        server,
        publicKey: access?.publicKey,
        isOwnWorkspace: hosting.workspace_id === workspace_id,
      })),
  );
  const opened = accesses.map(async ({ id, server, ...access }) => {
    const secret = await usableSecretOf(services, id, server);
    return secret ? [{ ...access, secret }] : [];
  });
  return (await Promise.all(opened)).flat();
}

/**
 * Whether the server still takes the saved access. Only a refusal counts as no: whoever else works with the account's
 * password must not lose it because the server was silent for a moment.
 */
async function isLetIn({ servers }: Services, signIn: ServerSignIn) {
  try {
    const place = { signIn, folder: '.', php: '' };
    await servers.run(place, { command: 'true', limit: 10_000, anew: true });
    return true;
  } catch (error) {
    if (!(error instanceof NothingStarted)) throw error;
    if (error.isRefused) return false;
    throw new AdmToolsProblem(error.message);
  }
}

async function withNewPassword(
  { services, account, api }: OpenAccount,
  address: Omit<ServerSignIn, 'secret'>,
): Promise<ServerSignIn> {
  const password = randomBytes(24).toString('base64url');
  await api.setPassword(account.id, password);
  const signIn = { ...address, secret: { password } };
  for (let attempt = 1; attempt <= ATTEMPTS; attempt++) {
    if (!(await signInProblem(services, signIn))) return signIn;
    await pause(BETWEEN);
  }
  throw new AdmToolsProblem(NOT_PREPARED);
}

async function serverRecord({ services, hostingId, account }: OpenAccount, name: string) {
  const { database } = services;
  const known = await database
    .selectFrom('hosting_servers')
    .select('id')
    .where('hosting_id', '=', hostingId)
    .where('provider_account_id', '=', account.id)
    .executeTakeFirst();
  const server =
    known ??
    (await database
      .insertInto('hosting_servers')
      .values({ hosting_id: hostingId, name, status: 'new', provider_account_id: account.id })
      .returning('id')
      .executeTakeFirstOrThrow());
  return server.id;
}

type Access = NonNullable<HostingConnection['admHostKeys']>[string];

async function knownAccess({ services, hostingId }: OpenAccount, serverId: string) {
  const { connection } = await services.database
    .selectFrom('hostings')
    .select('connection')
    .where('id', '=', hostingId)
    .executeTakeFirstOrThrow();
  return connection.admHostKeys?.[serverId];
}

async function keep(
  database: Database,
  { hostingId }: OpenAccount,
  serverId: string,
  access: Omit<Access, 'verifiedAt'>,
) {
  const verifiedAt = new Date();
  await changeConnection(database, hostingId, async (connection) => {
    const known = connection.admHostKeys?.[serverId];
    await leaveFormerServer(database, { hostingId, serverId }, known, access);
    return {
      ...connection,
      admHostKeys: {
        ...connection.admHostKeys,
        [serverId]: { ...access, verifiedAt: verifiedAt.toISOString() },
      },
    };
  });
  await database
    .updateTable('hosting_servers')
    .set({ status: 'verified', verified_at: verifiedAt })
    .where('id', '=', serverId)
    .execute();
}
