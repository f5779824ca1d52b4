import type { z } from 'zod';
import type { websiteRequests } from '../../shared/cloud/index.ts';
import { type Database, transaction } from '../database/index.ts';
import { notFound } from '../http/refusal.ts';
import type { Services } from '../http/route.ts';
import { installed, look, signInOf } from './wordpress.ts';

type NewWebsite = z.infer<typeof websiteRequests.create.body>;

/** Adds a website to the workspace, and answers its id or why there is none. */
export async function addWebsite(
  services: Services,
  workspaceId: string,
  asked: NewWebsite,
): Promise<{ id: string } | { error: string }> {
  const { database } = services;
  const { hostingId } = asked;
  if (!('customWebsiteId' in asked)) {
    const { name, url, serverId } = asked;
    return transaction(database, (open) =>
      insert(open, { workspace_id: workspaceId, hosting_id: hostingId, name, url }, serverId),
    );
  }
  const hosting = await database
    .selectFrom('hostings')
    .select('connection')
    .where('id', '=', hostingId)
    .executeTakeFirstOrThrow();
  const { ssh, customDiscovery } = hosting.connection;
  const found = customDiscovery?.lastSuccess?.websites.find(
    ({ id }) => id === asked.customWebsiteId,
  );
  if (!found) throw notFound('website');
  const { url, hostname, sitePath } = found;
  const seen = { fingerprint: ssh?.fingerprint ?? '', trustServer: false };
  const signIn = await signInOf(services, hostingId, seen);
  if (!signIn || !sitePath)
    return { error: 'Verify this hosting’s server access, then add the website.' };
  const installation = { sitePath, phpBinary: 'php' };
  const wordpress = await look(services, signIn, installation);
  if ('problem' in wordpress) return { error: wordpress.problem };
  const place = { workspace_id: workspaceId, hosting_id: hostingId };
  const connection = { customWebsiteId: found.id };
  return transaction(database, async (open) => {
    // Pressed twice, or by two people at once.
    await open
      .selectFrom('hostings')
      .select('id')
      .where('id', '=', hostingId)
      .forUpdate()
      .execute();
    const known = await open
      .selectFrom('websites')
      .select('id')
      .where('hosting_id', '=', hostingId)
      .where(({ ref, eb }) => eb(ref('connection', '->>').key('customWebsiteId'), '=', found.id))
      .executeTakeFirst();
    return (
      known ??
      insert(
        open,
        {
          ...place,
          name: hostname,
          url,
          ...installed(wordpress, installation, { url, connection }),
        },
        found.serverId === hostingId ? undefined : found.serverId,
      )
    );
  });
}

/** On the hosting's built-in server, where no other one is named. */
async function insert(
  open: Database,
  website: { workspace_id: string; hosting_id: string; name: string; url: string },
  serverId: string | undefined,
) {
  const { hosting_id } = website;
  const server =
    (await open
      .selectFrom('hosting_servers')
      .select('id')
      .where('hosting_id', '=', hosting_id)
      .where((row) => (serverId ? row('id', '=', serverId) : row('legacy', '=', true)))
      .executeTakeFirst()) ??
    (serverId
      ? undefined
      : await open
          .insertInto('hosting_servers')
          .values({ hosting_id, name: 'Server', status: 'verified', legacy: true })
          .returning('id')
          .executeTakeFirst());
  if (!server) throw notFound('server');
  const site = await open
    .insertInto('websites')
    .values(website)
    .returning('id')
    .executeTakeFirstOrThrow();
  await open
    .insertInto('site_environments')
    .values({ site_id: site.id, server_id: server.id, environment: 'unclassified' })
    .execute();
  return site;
}
