import { z } from 'zod';
import { EXAMPLE_WEBSITES, exampleSitePath } from '../../shared/example-websites.ts';
import type { Database } from '../database/index.ts';
import type { Secrets } from '../secrets.ts';
import { saveServerSecret } from '../website-server/index.ts';

const exampleServer = z.object({
  hostname: z.string(),
  port: z.number(),
  username: z.string(),
  fingerprint: z.string(),
  privateKey: z.string(),
  home: z.string(),
});

/** Gives the example websites a real server, told in JSON. Done at each start: it may be another one. */
export async function connectExampleServer(
  services: { database: Database; secrets: Secrets },
  server: string,
): Promise<void> {
  const { database } = services;
  const { home, privateKey, ...ssh } = exampleServer.parse(JSON.parse(server));
  for (const { host, hosting } of EXAMPLE_WEBSITES) {
    const site = await database
      .selectFrom('websites')
      .innerJoin('hostings', 'hostings.id', 'websites.hosting_id')
      .select(['websites.id', 'hosting_id', 'verification', 'websites.connection'])
      .where('websites.url', '=', `https://${host}`)
      .where('hostings.name', '=', hosting)
      .executeTakeFirst();
    if (!site) continue;
    const sitePath = exampleSitePath(home, host);
    await database
      .updateTable('websites')
      .set({
        verification: JSON.stringify({ ...site.verification, sitePath }),
        connection: JSON.stringify({ ...site.connection, sitePath }),
      })
      .where('id', '=', site.id)
      .execute();
    await database
      .updateTable('hostings')
      .set({
        connection: JSON.stringify({
          ssh: { ...ssh, method: 'trellane-key', verifiedAt: new Date() },
        }),
      })
      .where('id', '=', site.hosting_id)
      .execute();
    await saveServerSecret(services, site.hosting_id, { privateKey });
  }
}
