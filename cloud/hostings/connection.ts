import type { HostingConnection, ServerAddress, StepOutcome } from '../../shared/cloud/index.ts';
import { type Database, transaction } from '../database/index.ts';
import { Refusal } from '../http/refusal.ts';
import type { Services } from '../http/route.ts';
import {
  nextSecretOf,
  type ServerSecret,
  saveServerSecret,
  serverSecretOf,
  usableSecretOf,
} from '../website-server/index.ts';
import { builtInServer } from './built-in-server.ts';
import { lostByAccount } from './other-account.ts';
import { newKey, placeKey, signInProblem } from './own-key.ts';
import {
  disconnect,
  leaveFormerServer,
  OTHER_IDENTITY,
  reconnect,
  withSsh,
} from './saved-access.ts';
import { changeConnection, lockHosting } from './saved-connection.ts';

type Ssh = NonNullable<HostingConnection['ssh']>;

/** A new access is set up beside the one that works, and takes its place once it works, too. */
type Slot = 'ssh' | 'nextSsh';
const beingSetUp = (connection: HostingConnection): Slot =>
  connection.nextSsh ? 'nextSsh' : 'ssh';

/** The app waits 20 seconds for an answer; what comes later is never told to the person. */
const IN_TIME = 14_000;

const NO_ANSWER = 'No SSH server answers at this address. Check the address and the port.';
const UNSURE =
  'Check the server’s identity with your host, and confirm it before Trellane signs in.';
const CHANGED_IDENTITY =
  'The server shows another identity than the one you saw. Check its identity again before Trellane signs in.';

/**
 * Saves how to get into a hosting's server. One that works stays until the new one does. Nobody signs in before a person
 * has confirmed the server's identity, which stays confirmed for the same address.
 */
export async function saveAccess(
  services: Services,
  hostingId: string,
  access: { server: ServerAddress; method: Ssh['method']; password?: string | undefined },
) {
  const { server, method, password } = access;
  await transaction(services.database, async (database) => {
    await lockHosting(database, hostingId);
    const { ssh, nextSsh } = await connectionOf(database, hostingId);
    const within = { ...services, database };
    const current = await usableSecretOf(within, hostingId);
    const working = ssh?.verifiedAt ? current : undefined;
    const saved = working ? nextSsh : ssh;
    const isByKey = method === 'trellane-key';
    // One that has let nobody in yet may have been placed there just now.
    const mayWait = isByKey && (working ? await nextSecretOf(within, hostingId) : current);
    const waiting = mayWait ? saved?.publicKey : undefined;
    const key = isByKey && !waiting ? newKey() : undefined;
    const publicKey = waiting ?? key?.public;
    const secret = key ? { privateKey: key.private } : password !== undefined && { password };
    if (secret)
      await saveServerSecret(within, hostingId, working ? { ...working, next: secret } : secret);
    const known = [saved, ssh].find(
      (one) => one?.hostname === server.hostname && one.port === server.port,
    );
    const { fingerprint, pendingFingerprint, hasChanged } = known ?? {};
    await saveSsh(database, hostingId, working ? 'nextSsh' : 'ssh', () => ({
      ...server,
      method,
      ...(publicKey && { publicKey }),
      ...(fingerprint && { fingerprint }),
      ...(pendingFingerprint && { pendingFingerprint, hasChanged }),
    }));
  });
  services.servers.endLapsed();
}

/** Forgets a new access that has not worked yet. */
export const keepAccess = (services: Services, hostingId: string) =>
  transaction(services.database, async (database) => {
    await saveSsh(database, hostingId, 'nextSsh', () => undefined);
    const within = { ...services, database };
    const current = await usableSecretOf(within, hostingId);
    if (current) await saveServerSecret(within, hostingId, current);
  });

const ofHosting = (hostingId: string) => ({ hostingId, serverId: null });

/** Looks who answers at the saved address. The person decides whether it is the right server. */
export async function readIdentity(services: Services, hostingId: string): Promise<StepOutcome> {
  const { database } = services;
  const connection = await connectionOf(database, hostingId);
  const slot = beingSetUp(connection);
  const ssh = saved(connection, slot);
  const seen = await services.servers.identityOf(ssh);
  if (!seen) return { ok: false, error: NO_ANSWER };
  if (seen !== ssh.fingerprint)
    await transaction(database, (open) => awaitTrust(open, hostingId, slot, ssh, seen));
  return { ok: true };
}

export interface Seen {
  fingerprint: string;
  trustServer: boolean;
}

/** Signs in with what a person sets up: with a new access, where there is one. */
export async function verifyNewest(services: Services, hostingId: string, seen: Seen) {
  const slot = beingSetUp(await connectionOf(services.database, hostingId));
  return verifyServer(services, hostingId, seen, slot);
}

/** Signs in to the server that the person trusts. From then on its websites can be worked on. */
export async function verifyServer(
  services: Services,
  hostingId: string,
  seen: Seen,
  slot: Slot = 'ssh',
): Promise<StepOutcome> {
  const { database } = services;
  const ssh = saved(await connectionOf(database, hostingId), slot);
  const fingerprint = trusted(ssh, seen);
  const secret = await secretOf(services, hostingId, slot);
  if (!fingerprint || !secret) return { ok: false, error: UNSURE };
  const signal = AbortSignal.timeout(IN_TIME);
  const shown = await services.servers.identityOf(ssh, IN_TIME);
  if (!shown) return { ok: false, error: NO_ANSWER };
  if (shown !== fingerprint) {
    await transaction(database, (open) => awaitTrust(open, hostingId, slot, ssh, shown));
    return { ok: false, error: CHANGED_IDENTITY };
  }
  const savedAt = ofHosting(hostingId);
  const signIn = { ...ssh, fingerprint, secret, ...(slot === 'ssh' && { savedAt }) };
  const problem = await signInProblem(services, signIn, signal);
  if (problem) return { ok: false, error: problem };
  const placed = ssh.method === 'password' ? await placeKey(services, signIn, signal) : undefined;
  const key = placed && ({ method: 'trellane-key', publicKey: placed.public } as const);
  const works = placed ? { privateKey: placed.private } : secret;
  await accept(services, hostingId, slot, ssh, { ...ssh, ...key, fingerprint }, works);
  await reconnect(services, { ...signIn, secret: works, savedAt });
  return { ok: true };
}

/** Signs in as before to a server that had refused that, and places nothing there. */
export async function signInAgain(services: Services, hostingId: string) {
  const ssh = await sshOf(services.database, hostingId);
  const secret = await serverSecretOf(services, hostingId);
  const { fingerprint } = ssh;
  if (!fingerprint || !secret) return;
  const signIn = { ...ssh, fingerprint, secret, savedAt: ofHosting(hostingId) };
  if (await signInProblem(services, signIn, AbortSignal.timeout(IN_TIME))) return;
  await accept(services, hostingId, 'ssh', ssh, { ...ssh, fingerprint }, secret);
  await reconnect(services, signIn);
}

/** A new access may have no secret of its own: then the server alone has changed. */
const secretOf = async (services: Services, hostingId: string, slot: Slot) =>
  (slot === 'nextSsh' && (await nextSecretOf(services, hostingId))) ||
  serverSecretOf(services, hostingId);

/** Keeps the access with which the server has let Trellane in. */
async function accept(
  services: Services,
  hostingId: string,
  slot: Slot,
  read: Ssh,
  { pendingFingerprint: _, hasChanged: __, ...access }: Ssh,
  secret: ServerSecret,
) {
  const verified_at = new Date();
  await transaction(services.database, async (database) => {
    await changeConnection(database, hostingId, async (connection) => {
      if (!isAt(connection[slot], read)) throw changedMeanwhile();
      await leaveFormerServer(database, ofHosting(hostingId), connection.ssh, access);
      const { nextSsh, ...others } = connection;
      const left = slot === 'ssh' && nextSsh ? { ...others, nextSsh } : others;
      return withSsh(left, { ...access, verifiedAt: verified_at.toISOString() });
    });
    const within = { ...services, database };
    const next = slot === 'ssh' ? await nextSecretOf(within, hostingId) : undefined;
    await saveServerSecret(within, hostingId, { ...secret, next });
    await database
      .updateTable('hostings')
      .set({ status: 'verified', verified_at })
      .where('id', '=', hostingId)
      .execute();
    // People see it among the hosting's servers before its first website.
    await builtInServer(database, hostingId);
  });
  services.servers.endLapsed();
}

/** The identity to sign in with: one that was trusted before, or the one that the person has just confirmed. */
export function trusted(ssh: Ssh, { fingerprint, trustServer }: Seen): string | undefined {
  const known = ssh.fingerprint ?? (trustServer ? ssh.pendingFingerprint : undefined);
  return known === fingerprint ? known : undefined;
}

/** Nobody signs in to this server until a person has confirmed who it is. */
async function awaitTrust(
  open: Database,
  hostingId: string,
  slot: Slot,
  read: Ssh,
  pendingFingerprint: string,
) {
  const { fingerprint, verifiedAt: _, ...server } = read;
  await saveSsh(open, hostingId, slot, (saved) => {
    if (!isAt(saved, read)) throw changedMeanwhile();
    return { ...server, pendingFingerprint, ...(fingerprint && { hasChanged: true }) };
  });
  if (slot === 'ssh') await disconnect(open, ofHosting(hostingId), OTHER_IDENTITY);
}

/**
 * Moves the access to another address. Behind the same identity is the same server, so nothing else changes. Another one
 * waits for a person, and until it lets Trellane in, an access that works stays.
 */
export async function moveServer(
  services: Services,
  hostingId: string,
  server: ServerAddress,
): Promise<StepOutcome & { identity?: 'same' | 'other' }> {
  const { database } = services;
  const connection = await connectionOf(database, hostingId);
  const slot = beingSetUp(connection);
  const ssh = saved(connection, slot);
  const signal = AbortSignal.timeout(IN_TIME);
  const seen = await services.servers.identityOf(server, IN_TIME);
  if (!seen) return { ok: false, error: NO_ANSWER };
  const moved = { ...ssh, ...server };
  const isSame = seen === ssh.fingerprint || seen === connection.ssh?.fingerprint;
  if (isSame) {
    const secret = await secretOf(services, hostingId, slot);
    if (!secret) return { ok: false, error: UNSURE };
    const signIn = { ...server, fingerprint: seen, secret };
    const former = connection.ssh?.username ?? ssh.username;
    const problem =
      (await signInProblem(services, signIn, signal)) ??
      (await lostByAccount(services, hostingId, former, signIn));
    if (problem) return { ok: false, error: problem };
    await accept(services, hostingId, slot, ssh, { ...moved, fingerprint: seen }, secret);
    await reconnect(services, { ...signIn, savedAt: ofHosting(hostingId) });
    return { ok: true, identity: 'same' };
  }
  const { fingerprint: _, verifiedAt, ...unproven } = moved;
  await transaction(database, async (open) => {
    const next = verifiedAt ? 'nextSsh' : slot;
    await saveSsh(open, hostingId, next, (known) => {
      if (!isAt(next === slot ? known : ssh, ssh)) throw changedMeanwhile();
      return { ...unproven, pendingFingerprint: seen };
    });
  });
  services.servers.endLapsed();
  return { ok: true, identity: 'other' };
}

export const sshOf = async (database: Database, hostingId: string) =>
  saved(await connectionOf(database, hostingId), 'ssh');

function saved(connection: HostingConnection, slot: Slot): Ssh {
  const ssh = connection[slot];
  if (!ssh) throw new Refusal(409, 'Save the access to this hosting’s server first.');
  return ssh;
}

const connectionOf = async (database: Database, hostingId: string) =>
  (
    await database
      .selectFrom('hostings')
      .select('connection')
      .where('id', '=', hostingId)
      .executeTakeFirstOrThrow()
  ).connection;

/** Somebody else may have saved other access while a server was asked. */
export const isAt = (saved: Ssh | undefined, read: ServerAddress): saved is Ssh =>
  saved?.hostname === read.hostname && saved.port === read.port && saved.username === read.username;
const changedMeanwhile = () => new Refusal(409, CHANGED_IDENTITY);

/** Changes what is known of the server as it stands now. */
const saveSsh = (
  database: Database,
  hostingId: string,
  slot: Slot,
  change: (saved: Ssh | undefined) => Ssh | undefined,
) =>
  changeConnection(database, hostingId, (connection) => {
    const changed = change(connection[slot]);
    return slot === 'ssh' ? withSsh(connection, changed) : { ...connection, nextSsh: changed };
  });
