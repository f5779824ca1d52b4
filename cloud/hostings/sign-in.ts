import type { Services } from '../http/route.ts';
import { type SavedSignIn, serverSecretOf } from '../website-server/index.ts';
import { type Seen, sshOf, trusted, verifyServer } from './connection.ts';

/** Signs in to the server as a person does by hand, so that whatever is found there can be worked on. */
export async function verifiedSignIn(
  services: Services,
  hostingId: string,
  seen: Seen,
): Promise<SavedSignIn | { error: string }> {
  const { ok, error = '' } = await verifyServer(services, hostingId, seen);
  return (ok && (await signInOf(services, hostingId, seen))) || { error };
}

/** Nothing while that access is not verified. */
export async function signInOf(
  services: Services,
  hostingId: string,
  seen: Seen,
): Promise<SavedSignIn | undefined> {
  const ssh = await sshOf(services.database, hostingId);
  const fingerprint = ssh.verifiedAt && trusted(ssh, seen);
  const secret = fingerprint && (await serverSecretOf(services, hostingId));
  if (!fingerprint || !secret) return;
  return { ...ssh, fingerprint, secret, savedAt: { hostingId, serverId: null } };
}
