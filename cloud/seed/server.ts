import { z } from 'zod';
import {
  EXAMPLE_HOSTINGS,
  exampleSitePath,
  SERVED_WEBSITES,
} from '../../shared/example-websites.ts';
import type { Secrets } from '../base/secrets.ts';
import type { Database } from '../database/index.ts';
import { publicKeyOf } from '../hostings/index.ts';
import { saveServerSecret } from '../website-server/index.ts';

const exampleServers = z.record(
  z.string(),
  z.object({
    username: z.string(),
    fingerprint: z.string(),
    privateKey: z.string(),
    home: z.string(),
  }),
);
type ExampleServer = z.infer<typeof exampleServers>[string];

interface Options {
  database: Database;
  secrets: Secrets;
}

/**
 * Gives the example hostings their real servers, told in JSON by the name of the host. What is known of one already
 * stays, unless the server itself was made anew; a hosting that the person leads elsewhere is theirs.
 */
export async function connectExampleServers(options: Options, servers: string): Promise<void> {
  const known = exampleServers.parse(JSON.parse(servers));
  const hostings = await options.database
    .selectFrom('hostings')
    .select(['id', 'name', 'connection'])
    // One that a person is still connecting to such a server stays in their hands.
    .where('status', '=', 'verified')
    .execute();
  for (const { id, name, connection } of hostings) {
    const { ssh } = connection;
    const example = EXAMPLE_HOSTINGS.find(
      (hosting) =>
        hosting.hostname === ssh?.hostname ||
        // As it was told when both hostings shared one server.
        (ssh?.hostname === '127.0.0.1' && hosting.name === name),
    );
    const server = example && known[example.hostname];
    if (server && ssh?.fingerprint !== server.fingerprint)
      await connect(options, { id, hostname: example.hostname, server });
  }
}

async function connect(
  { database, secrets }: Options,
  { id, hostname, server }: { id: string; hostname: string; server: ExampleServer },
) {
  const { home, privateKey, ...access } = server;
  await saveServerSecret({ database, secrets }, id, { privateKey });
  const sites = await database
    .selectFrom('websites')
    .select(['id', 'url', 'verification', 'connection'])
    .where('hosting_id', '=', id)
    .execute();
  for (const { id: siteId, url, verification, connection } of sites) {
    const site = SERVED_WEBSITES.find(({ host }) => `https://${host}` === url);
    if (!site) continue;
    const sitePath = exampleSitePath(home, site.host);
    await database
      .updateTable('websites')
      .set({
        verification: JSON.stringify({ ...verification, sitePath }),
        connection: JSON.stringify({ ...connection, sitePath }),
      })
      .where('id', '=', siteId)
      .execute();
  }
  // Last, since it says that the rest is done.
  const publicKey = publicKeyOf(privateKey);
  const method = 'trellane-key';
  const ssh = { hostname, port: 22, ...access, method, publicKey, verifiedAt: new Date() };
  await database
    .updateTable('hostings')
    .set({ connection: JSON.stringify({ ssh }) })
    .where('id', '=', id)
    .execute();
}
