import type { Database } from '../database/index.ts';

/** The record of the one server that a hosting's own access leads to. */
export async function builtInServer(open: Database, hostingId: string): Promise<string> {
  const known = await open
    .selectFrom('hosting_servers')
    .select('id')
    .where('hosting_id', '=', hostingId)
    .where('legacy', '=', true)
    .executeTakeFirst();
  const server =
    known ??
    (await open
      .insertInto('hosting_servers')
      .values({ hosting_id: hostingId, name: 'Server', status: 'verified', legacy: true })
      .returning('id')
      .executeTakeFirstOrThrow());
  return server.id;
}
