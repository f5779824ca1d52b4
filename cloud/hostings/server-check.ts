import type { ServerAddress, StepOutcome } from '../../shared/cloud/index.ts';
import { notFound } from '../http/refusal.ts';
import type { Services } from '../http/route.ts';
import { sshOf, verifyServer } from './connection.ts';
import { verifyServerKey } from './server-keys.ts';

/** Signs in to one server of a hosting: by an access of its own, or by the one that a person has set up by hand. */
export async function checkServer(
  services: Services,
  hostingId: string,
  {
    serverId,
    ...check
  }: { serverId: string; trusted?: string | undefined; server?: ServerAddress | undefined },
): Promise<StepOutcome & { shown?: string }> {
  const { database } = services;
  const server = await database
    .selectFrom('hosting_servers')
    .select('legacy')
    .where('id', '=', serverId)
    .where('hosting_id', '=', hostingId)
    .executeTakeFirst();
  if (!server) throw notFound('server');
  if (server.legacy) {
    const { trusted } = check;
    const fingerprint = trusted ?? (await sshOf(database, hostingId)).fingerprint ?? '';
    return verifyServer(services, hostingId, { fingerprint, trustServer: trusted !== undefined });
  }
  const outcome = await verifyServerKey(services, hostingId, { serverId, ...check });
  return 'error' in outcome ? { ok: false, ...outcome } : { ok: true };
}
