import type { HostingConnection, ServerAddress, StepOutcome } from '../../shared/cloud/index.ts';
import { newSshKeyPair } from '../../shared/ssh-key-pair.ts';
import { type Database, transaction } from '../database/index.ts';
import { Refusal } from '../http/refusal.ts';
import type { Services } from '../http/route.ts';
import {
  NothingStarted,
  quoted,
  type ServerSecret,
  type ServerSignIn,
  saveServerSecret,
  serverSecretOf,
  usableSecretOf,
} from '../website-server/index.ts';
import { disconnect, OTHER_IDENTITY, reconnect, withSsh } from './saved-access.ts';
import { changeConnection, lockHosting } from './saved-connection.ts';

type Ssh = NonNullable<HostingConnection['ssh']>;

/** The app waits 20 seconds for an answer; what comes later is never told to the person. */
const IN_TIME = 14_000;

export const KEY_NAME = 'Trellane by Brightfen';
const NO_ANSWER = 'No SSH server answers at this address. Check the address and the port.';
const UNSURE =
  'Check the server’s identity with your host, and confirm it before Trellane signs in.';
const CHANGED_IDENTITY =
  'The server shows another identity than the one you saw. Check its identity again before Trellane signs in.';

/**
 * Saves how to get into a hosting's server, also in place of what was saved. Nobody signs in before a person has
 * confirmed the server's identity, which stays confirmed for the same address.
 */
export async function saveAccess(
  services: Services,
  hostingId: string,
  access: { server: ServerAddress; method: Ssh['method']; password?: string | undefined },
) {
  const { server, method, password } = access;
  await transaction(services.database, async (database) => {
    await lockHosting(database, hostingId);
    const saved = (await connectionOf(database, hostingId))?.ssh;
    const within = { ...services, database };
    const isByKey = method === 'trellane-key';
    // One that has let nobody in yet may have been placed there just now.
    const mayWait = isByKey && !saved?.verifiedAt && (await usableSecretOf(within, hostingId));
    const waiting = mayWait ? saved?.publicKey : undefined;
    const key = isByKey && !waiting ? newKey() : undefined;
    const publicKey = waiting ?? key?.public;
    const secret = key ? { privateKey: key.private } : password !== undefined && { password };
    if (secret) await saveServerSecret(within, hostingId, secret);
    const isSameServer = saved?.hostname === server.hostname && saved.port === server.port;
    const { fingerprint, pendingFingerprint } = (isSameServer && saved) || {};
    await saveSsh(database, hostingId, () => ({
      ...server,
      method,
      ...(publicKey && { publicKey }),
      ...(fingerprint && { fingerprint }),
      ...(pendingFingerprint && { pendingFingerprint }),
    }));
    await database
      .updateTable('hostings')
      .set({ status: 'not-connected', verified_at: null })
      .where('id', '=', hostingId)
      .execute();
  });
  services.servers.endLapsed();
}

const ofHosting = (hostingId: string) => ({ hostingId, serverId: null });

export const newKey = () => newSshKeyPair(KEY_NAME);

/** Looks who answers at the saved address. The person decides whether it is the right server. */
export async function readIdentity(services: Services, hostingId: string): Promise<StepOutcome> {
  const { database } = services;
  const ssh = await sshOf(database, hostingId);
  const seen = await services.servers.identityOf(ssh);
  if (!seen) return { ok: false, error: NO_ANSWER };
  if (seen !== ssh.fingerprint)
    await transaction(database, (open) => awaitTrust(open, hostingId, ssh, { ...ssh }, seen));
  return { ok: true };
}

export interface Seen {
  fingerprint: string;
  trustServer: boolean;
}

/** Signs in to the server that the person trusts. From then on its websites can be worked on. */
export async function verifyServer(
  services: Services,
  hostingId: string,
  seen: Seen,
): Promise<StepOutcome> {
  const { database } = services;
  const ssh = await sshOf(database, hostingId);
  const fingerprint = trusted(ssh, seen);
  const secret = await serverSecretOf(services, hostingId);
  if (!fingerprint || !secret) return { ok: false, error: UNSURE };
  const signal = AbortSignal.timeout(IN_TIME);
  const shown = await services.servers.identityOf(ssh, IN_TIME);
  if (!shown) return { ok: false, error: NO_ANSWER };
  if (shown !== fingerprint) {
    await transaction(database, (open) => awaitTrust(open, hostingId, ssh, { ...ssh }, shown));
    return { ok: false, error: CHANGED_IDENTITY };
  }
  const savedAt = ofHosting(hostingId);
  const signIn = { ...ssh, fingerprint, secret, savedAt };
  const problem = await signInProblem(services, signIn, signal);
  if (problem) return { ok: false, error: problem };
  const placed = ssh.method === 'password' ? await placeKey(services, signIn, signal) : undefined;
  await transaction(database, async (open) => {
    if (placed)
      await saveServerSecret({ ...services, database: open }, hostingId, {
        privateKey: placed.private,
      });
    await saveSsh(open, hostingId, (saved) => {
      if (!isAt(saved, ssh)) throw changedMeanwhile();
      const { pendingFingerprint: _, ...kept } = saved;
      const key = placed && ({ method: 'trellane-key', publicKey: placed.public } as const);
      return { ...kept, ...key, fingerprint, verifiedAt: new Date().toISOString() };
    });
    await open
      .updateTable('hostings')
      .set({ status: 'verified', verified_at: new Date() })
      .where('id', '=', hostingId)
      .execute();
  });
  const secretNow = placed ? { privateKey: placed.private } : secret;
  await reconnect(services, savedAt, { ...signIn, secret: secretNow });
  return { ok: true };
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
  read: Ssh,
  { fingerprint: _, verifiedAt: __, ...server }: Ssh,
  seen: string,
) {
  await saveSsh(open, hostingId, (saved) => {
    if (!isAt(saved, read)) throw changedMeanwhile();
    return { ...server, pendingFingerprint: seen };
  });
  await disconnect(open, ofHosting(hostingId), OTHER_IDENTITY);
}

/** Moves the saved access to another address. Behind the same identity is the same server, so nothing else changes. */
export async function moveServer(
  services: Services,
  hostingId: string,
  server: ServerAddress,
): Promise<StepOutcome & { identity?: 'same' | 'other' }> {
  const { database } = services;
  const ssh = await sshOf(database, hostingId);
  const signal = AbortSignal.timeout(IN_TIME);
  const seen = await services.servers.identityOf(server, IN_TIME);
  if (!seen) return { ok: false, error: NO_ANSWER };
  const isSame = seen === ssh.fingerprint;
  if (isSame) {
    const secret = await serverSecretOf(services, hostingId);
    const problem =
      secret && (await signInProblem(services, { ...server, fingerprint: seen, secret }, signal));
    if (problem) return { ok: false, error: problem };
  }
  await transaction(database, async (open) => {
    const moved = { ...ssh, ...server };
    if (!isSame) return awaitTrust(open, hostingId, ssh, moved, seen);
    await saveSsh(open, hostingId, (saved) => {
      if (!isAt(saved, ssh)) throw changedMeanwhile();
      return { ...moved, verifiedAt: new Date().toISOString() };
    });
  });
  services.servers.endLapsed();
  return { ok: true, identity: isSame ? 'same' : 'other' };
}

/** Why the service can't work on the server; nothing when it can. */
export async function signInProblem(
  { servers }: Services,
  signIn: ServerSignIn,
  signal?: AbortSignal,
) {
  try {
    const { exitCode, stdout } = await servers.run(
      { signIn, folder: '.', php: '' },
      { command: 'echo trellane', limit: 10_000, signal, anew: true },
    );
    if (exitCode === 0 && stdout.includes('trellane')) return;
    return 'The server lets Trellane in, but runs no commands for this account.';
  } catch (error) {
    if (error instanceof NothingStarted) return error.message;
    throw error;
  }
}

/** A key of Trellane's own in place of the person's password, where the server takes one. */
export async function placeKey(
  services: Services,
  signIn: ServerSignIn & { secret: ServerSecret },
  signal?: AbortSignal,
) {
  const key = newKey();
  const place = { signIn, folder: '.', php: '' };
  const add = `umask 077; mkdir -p ~/.ssh && printf '%s\\n' ${quoted(key.public)} >> ~/.ssh/authorized_keys`;
  const written = await services.servers
    .run(place, { command: add, limit: 10_000, signal })
    .catch(nothingStarted);
  if (written?.exitCode !== 0) return;
  const byKey = { ...signIn, secret: { privateKey: key.private } };
  if (!(await signInProblem(services, byKey, signal))) return key;
  // A server that takes no keys has no use for the line.
  const blob = quoted(key.public.split(' ')[1] ?? '');
  const remove = `f=~/.ssh/authorized_keys; grep -vF ${blob} "$f" > "$f.trellane"; cat "$f.trellane" > "$f"; rm -f "$f.trellane"`;
  await services.servers.run(place, { command: remove, limit: 3000 }).catch(nothingStarted);
}

function nothingStarted(error: unknown): undefined {
  if (!(error instanceof NothingStarted)) throw error;
}

export async function sshOf(database: Database, hostingId: string): Promise<Ssh> {
  const { ssh } = (await connectionOf(database, hostingId)) ?? {};
  if (!ssh) throw new Refusal(409, 'Save the access to this hosting’s server first.');
  return ssh;
}

const connectionOf = async (database: Database, hostingId: string) =>
  (
    await database
      .selectFrom('hostings')
      .select('connection')
      .where('id', '=', hostingId)
      .executeTakeFirst()
  )?.connection;

/** Somebody else may have saved other access while a server was asked. */
export const isAt = (saved: Ssh | undefined, read: ServerAddress): saved is Ssh =>
  saved?.hostname === read.hostname && saved.port === read.port && saved.username === read.username;
const changedMeanwhile = () => new Refusal(409, CHANGED_IDENTITY);

/** Changes what is known of the server as it stands now. */
const saveSsh = (
  database: Database,
  hostingId: string,
  change: (saved: Ssh | undefined) => Ssh | undefined,
) =>
  changeConnection(database, hostingId, (connection) =>
    withSsh(connection, change(connection.ssh)),
  );
