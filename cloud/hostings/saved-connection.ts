import { type HostingConnection, ownAccesses } from '../../shared/cloud/index.ts';
import type { Database } from '../database/index.ts';
import { changedElsewhere, notFound } from '../http/refusal.ts';
import type { SavedSignIn } from '../website-server/index.ts';

/** Changes what is known of a hosting as it stands now. The caller's transaction holds it until then. */
export async function changeConnection(
  database: Database,
  hostingId: string,
  change: (saved: HostingConnection) => HostingConnection | Promise<HostingConnection>,
) {
  const found = await database
    .selectFrom('hostings')
    .select('connection')
    .where('id', '=', hostingId)
    .forUpdate()
    .executeTakeFirst();
  if (!found) throw notFound('hosting');
  const connection = await change(found.connection);
  await database
    .updateTable('hostings')
    .set({ connection: JSON.stringify(connection) })
    .where('id', '=', hostingId)
    .execute();
}

/** Whoever else changes the hosting, or adds a website to it, waits for this transaction. */
export const lockHosting = (open: Database, hostingId: string) =>
  open.selectFrom('hostings').select('id').where('id', '=', hostingId).forUpdate().execute();

/**
 * Refuses what was seen by an access that leads to another server or account by now, or is verified no more. It stays as it
 * is until the transaction ends.
 */
export async function demandSameAccess(
  open: Database,
  { savedAt: { hostingId, serverId }, fingerprint, username }: SavedSignIn,
) {
  const hosting = await open
    .selectFrom('hostings')
    .select('connection')
    .where('id', '=', hostingId)
    .forUpdate()
    .executeTakeFirst();
  if (!hosting) throw notFound('hosting');
  const { connection } = hosting;
  const now = serverId ? ownAccesses(connection)[serverId] : connection.ssh;
  if (!now?.verifiedAt || now.fingerprint !== fingerprint || now.username !== username)
    throw changedElsewhere('access');
}
