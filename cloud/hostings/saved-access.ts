import { setTimeout as pause } from 'node:timers/promises';
import { isDeepStrictEqual } from 'node:util';
import { sql } from 'kysely';
import { type HostingConnection, ownAccesses } from '../../shared/cloud/index.ts';
import { fewAtATime } from '../base/few-at-a-time.ts';
import { WORKING_KEYS } from '../base/records.ts';
import { type Database, transaction } from '../database/index.ts';
import { Refusal } from '../http/refusal.ts';
import type { Services } from '../http/route.ts';
import {
  type AccessPlace,
  accessOf,
  type OnRefused,
  type SavedSignIn,
  usableSecretOf,
} from '../website-server/index.ts';
import { discoveryAfter } from './access-revision.ts';
import { lookToConnect } from './explorations/index.ts';
import { changeConnection } from './saved-connection.ts';
import { endCheck, foundAgain } from './website-check.ts';

type Access = NonNullable<HostingConnection['ssh']>;

export const OTHER_IDENTITY =
  'The server has another identity than before. Ask your host whether it was moved, and confirm it under Servers in the hosting’s settings.';

/**
 * For whatever signs in to a server: an access that is refused there, or behind which another server answers, is
 * verified no more. One that has been replaced meanwhile says nothing.
 */
export const withdrawRefused =
  (services: Pick<Services, 'database' | 'secrets'>): OnRefused =>
  async ({ savedAt: place, ...tried }, { message, shownIdentity }) => {
    const { siteId } = place;
    // Work goes on with the access that the website shares with others.
    if (siteId && !shownIdentity)
      return withdrawKey(services.database, siteId, tried.username, message);
    const secret = await usableSecretOf(services, place.hostingId, place.serverId);
    if (!siteId && !isDeepStrictEqual(secret, tried.secret)) return;
    await transaction(services.database, async (open) => {
      let isSaved = false;
      await changeConnection(open, place.hostingId, (connection) => {
        const saved = accessAt(connection, place);
        isSaved =
          saved?.hostname === tried.hostname &&
          saved.port === tried.port &&
          (siteId !== undefined || saved.username === tried.username) &&
          (!shownIdentity || saved.fingerprint === tried.fingerprint);
        return isSaved ? withoutProof(connection, place, shownIdentity) : connection;
      });
      if (isSaved) await disconnect(open, place, shownIdentity ? OTHER_IDENTITY : message);
    });
  };

async function withdrawKey(database: Database, siteId: string, username: string, reason: string) {
  await database
    .updateTable('website_keys')
    .set({ state: 'failed', reason, reaches: null, checked_at: new Date() })
    .where('site_id', '=', siteId)
    .where('username', '=', username)
    .where('state', 'in', WORKING_KEYS)
    .execute();
}

export const accessAt = (connection: HostingConnection, { serverId }: AccessPlace) =>
  serverId ? ownAccesses(connection)[serverId] : connection.ssh;

/** One that was only refused is tried again as it is. Behind another identity, a person has to look first. */
function withoutProof(
  connection: HostingConnection,
  { serverId }: AccessPlace,
  pendingFingerprint: string | undefined,
): HostingConnection {
  const shown = pendingFingerprint && { pendingFingerprint };
  const own = serverId && ownAccesses(connection)[serverId];
  if (own) {
    const { verifiedAt: _, ...access } = own;
    return withOwnAccess(connection, serverId, { ...access, ...(shown || refusalOf(own)) });
  }
  if (!connection.ssh) return connection;
  const { verifiedAt: _, fingerprint, ...access } = connection.ssh;
  const kept = fingerprint && { fingerprint, ...refusalOf(connection.ssh) };
  return withSsh(connection, { ...access, ...(shown ? { ...shown, hasChanged: true } : kept) });
}

/** Nothing of an access that has never worked. */
function refusalOf({ verifiedAt, refusedAt }: Pick<Access, 'verifiedAt' | 'refusedAt'>) {
  const now = new Date().toISOString();
  const since = verifiedAt ? now : refusedAt;
  return since && { refusedAt: since, triedAt: now };
}

/** What was found by another access is out of date. */
export const withSsh = (
  connection: HostingConnection,
  ssh: HostingConnection['ssh'],
): HostingConnection => ({
  ...connection,
  ssh,
  ...(connection.siteground && ssh?.publicKey && { siteground: { publicKey: ssh.publicKey } }),
  customDiscovery: discoveryAfter(connection.customDiscovery, ssh),
});

export function withOwnAccess(
  connection: HostingConnection,
  serverId: string,
  access: NonNullable<HostingConnection['admHostKeys']>[string],
): HostingConnection {
  const { admHostKeys } = connection;
  if (admHostKeys?.[serverId])
    return { ...connection, admHostKeys: { ...admHostKeys, [serverId]: access } };
  const kind = connection.godaddy?.servers[serverId] ? 'godaddy' : 'sitegroundAccess';
  const { publicKey = '' } = access;
  const servers = { ...connection[kind]?.servers, [serverId]: { ...access, publicKey } };
  return { ...connection, [kind]: { servers } };
}

/** When it had last worked stays known. */
const LOST = { status: 'not-connected' };

/**
 * What worked by this access counts as connected no more, until the server lets the service in again. A website with a good
 * login of its own goes on.
 */
export async function disconnect(open: Database, place: AccessPlace, reason: string) {
  const { hostingId, serverId } = place;
  const { connection } = await open
    .selectFrom('hostings')
    .select('connection')
    .where('id', '=', hostingId)
    .executeTakeFirstOrThrow();
  const access = accessAt(connection, place);
  const isOnlyRefused = access?.refusedAt !== undefined && !access.pendingFingerprint;
  const accesses = [connection.ssh, ...Object.values(ownAccesses(connection))];
  if (!accesses.some((access) => access?.verifiedAt))
    await open.updateTable('hostings').set(LOST).where('id', '=', hostingId).execute();
  if (serverId)
    await open.updateTable('hosting_servers').set(LOST).where('id', '=', serverId).execute();
  await open
    .updateTable('websites')
    .set({ ...LOST, last_check_at: new Date(), last_check_error: reason })
    .where('status', '=', 'verified')
    .where('id', 'in', websitesBy(open, place))
    .$if(isOnlyRefused, (sites) =>
      sites.where('id', 'not in', ({ selectFrom }) =>
        selectFrom('website_keys')
          .select('site_id')
          .where('state', '=', 'verified')
          .where('look_again_at', 'is', null),
      ),
    )
    .execute();
  // Nor does one that is disabled, once it is restored.
  await open
    .updateTable('websites')
    .set({ former_status: LOST.status })
    .where('former_status', '=', 'verified')
    .where('id', 'in', websitesBy(open, place))
    .execute();
}

const ELSEWHERE =
  'The hosting’s access leads to another server or account now. The website has yet to be found there.';

interface Account {
  fingerprint?: string | undefined;
  username: string;
}

/**
 * Another server, or another account there, may have anything in a website's folder: until each website was found
 * there, nobody works on it.
 */
export async function leaveFormerServer(
  open: Database,
  place: AccessPlace,
  former: Account | undefined,
  now: Account,
) {
  const isSameServer = former?.fingerprint === now.fingerprint;
  if (isSameServer && former?.username === now.username) return;
  await open
    .updateTable('websites')
    .set({
      ...LOST,
      last_check_error: ELSEWHERE,
      address_proof: null,
      verification: sql`verification - '{sitePath,wordpress,wpCli}'::text[]
        || jsonb_build_object('address', coalesce(verification ->> 'address', url))`,
    })
    .where(({ eb, ref }) => eb(ref('verification', '->>').key('sitePath'), 'is not', null))
    .where('id', 'in', websitesBy(open, place))
    .execute();
  if (!isSameServer)
    await open
      .updateTable('website_keys')
      .set({ state: 'failed', reason: ELSEWHERE, reaches: null, checked_at: new Date() })
      .where('state', 'in', WORKING_KEYS)
      .where('site_id', 'in', websitesBy(open, place))
      .execute();
}

/** Those that an access leads to. A server's own one comes before its hosting's. */
export const websitesBy = (open: Database, { hostingId, serverId }: AccessPlace) =>
  open
    .selectFrom('websites as sites')
    .leftJoin('site_environments', 'site_id', 'sites.id')
    .leftJoin('hosting_secrets', 'hosting_secrets.server_id', 'site_environments.server_id')
    .select('sites.id')
    .where('sites.hosting_id', '=', hostingId)
    .where('hosting_secrets.server_id', 'is not distinct from', serverId);

/** So long a person waits for it; the rest goes on. */
const PATIENCE = 4000;

/** Connects the websites again that were lost with this access, each once its WordPress was found where it was. */
export function reconnect(services: Services, signIn: SavedSignIn) {
  const work = reconnected(services, signIn).catch((error) =>
    console.error(`The websites on ${signIn.hostname} could not be checked again.`, error),
  );
  return Promise.race([work, pause(PATIENCE, undefined, { ref: false })]);
}

/** For a website that comes back into use: it may have been lost meanwhile. */
export async function findLostWebsites(services: Services, siteId: string) {
  // An access that can't be opened any more says so where it is used.
  const access = await accessOf(services, siteId).catch(() => undefined);
  if (access) await reconnect(services, access.signIn);
}

async function reconnected(services: Services, signIn: SavedSignIn) {
  const { database } = services;
  // Without this access nobody could say what a website's own login opens.
  await database
    .updateTable('website_keys')
    .set({ look_again_at: sql`now()` })
    .where('look_again_at', 'is not', null)
    .where('site_id', 'in', websitesBy(database, signIn.savedAt))
    .execute();
  // A disabled one is looked at once it is restored.
  const sites = await database
    .selectFrom('websites')
    .leftJoin('site_environments', 'site_id', 'websites.id')
    .select(['websites.id', 'url', 'connection', 'verification', 'status', 'revision'])
    .where('status', '=', LOST.status)
    .where('websites.id', 'in', websitesBy(database, signIn.savedAt))
    .execute();
  await fewAtATime(sites, async (site) => {
    const sitePath = site.verification.sitePath ?? site.connection.sitePath;
    if (!sitePath) return;
    const folder = { sitePath, phpBinary: site.connection.phpBinary || 'php', url: site.url };
    const found = await lookToConnect(services, signIn, folder);
    await endCheck(database, site, foundAgain(found, folder, site), signIn).catch((error) => {
      // It has moved meanwhile, which keeps no other one waiting.
      if (!(error instanceof Refusal)) throw error;
    });
  });
}
