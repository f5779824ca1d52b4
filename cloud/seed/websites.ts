import { createHash } from 'node:crypto';
import type { Website } from '../../shared/cloud/index.ts';
import {
  EXAMPLE_HOSTINGS,
  EXAMPLE_WEBSITES,
  exampleSitePath,
} from '../../shared/example-websites.ts';
import type { Database } from '../database/index.ts';

const DAY = 24 * 60 * 60_000;
export const daysAgo = (days: number) => new Date(Date.now() - days * DAY);

type Servers = Map<string, { hosting: string; server: string }>;

export async function seedHostings(
  open: Database,
  workspace: string,
  hostings: readonly {
    name: string;
    provider: (typeof EXAMPLE_HOSTINGS)[number]['provider'];
    hostname: string;
  }[] = EXAMPLE_HOSTINGS,
): Promise<Servers> {
  const servers: Servers = new Map();
  for (const { name, provider, hostname } of hostings) {
    const verified_at = daysAgo(40);
    const { id: hosting } = await open
      .insertInto('hostings')
      .values({
        workspace_id: workspace,
        name,
        provider,
        status: 'verified',
        verified_at,
        connection: JSON.stringify({
          ssh: {
            hostname,
            port: 22,
            username: 'studio',
            method: 'trellane-key',
            verifiedAt: verified_at,
          },
        }),
      })
      .returning('id')
      .executeTakeFirstOrThrow();
    const { id: server } = await open
      .insertInto('hosting_servers')
      .values({
        hosting_id: hosting,
        name: hostname,
        status: 'verified',
        verified_at,
        legacy: true,
      })
      .returning('id')
      .executeTakeFirstOrThrow();
    servers.set(name, { hosting, server });
  }
  return servers;
}

export async function seedWebsites(
  open: Database,
  workspace: string,
  servers: Servers,
  examples = EXAMPLE_WEBSITES,
): Promise<Map<string, string>> {
  const websites = new Map<string, string>();
  for (const { name, host, hosting, wordpress, studied, stagingOf } of examples) {
    const place = servers.get(hosting);
    if (!place) continue;
    const sitePath = exampleSitePath('/home/studio', host);
    const url = `https://${host}`;
    const found = { wordpress, wpCli: '2.12.0', address: url, sitePath };
    const verification: Website['verification'] = found;
    const { id } = await open
      .insertInto('websites')
      .values({
        workspace_id: workspace,
        hosting_id: place.hosting,
        name,
        url,
        status: 'verified',
        platform: 'WordPress',
        platform_version: wordpress,
        identified_by: 'markers',
        address_proof: 'wp-cli',
        runtime: 'PHP 8.3',
        capabilities: JSON.stringify(['ssh', 'wp-cli']),
        verified_at: daysAgo(39),
        last_check_at: daysAgo(1),
        verification: JSON.stringify(verification),
        connection: JSON.stringify({ sitePath, phpBinary: 'php' }),
        production_site_id: (stagingOf && websites.get(stagingOf)) ?? null,
        ...(studied && {
          study_status: 'ready',
          // By an earlier method, which kept no coverage.
          study_method: 'site-investigation-v1',
          study_revision: createHash('sha1').update(host).digest('hex'),
          studied_at: daysAgo(38),
        }),
      })
      .returning('id')
      .executeTakeFirstOrThrow();
    await open
      .insertInto('site_environments')
      .values({
        site_id: id,
        server_id: place.server,
        environment: stagingOf ? 'staging' : 'production',
      })
      .execute();
    websites.set(host, id);
  }
  return websites;
}
