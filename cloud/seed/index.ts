import { createHash, randomUUID } from 'node:crypto';
import type { Website } from '../../shared/cloud/index.ts';
import {
  EXAMPLE_HOSTINGS,
  EXAMPLE_WEBSITES,
  exampleSitePath,
} from '../../shared/example-websites.ts';
import { hashOf } from '../../shared/hash.ts';
import { SUPPORT_ADDRESS } from '../../shared/product.ts';
import { type Database, transaction } from '../database/index.ts';
import type { SignIn } from '../sign-in/index.ts';
import { seedActions } from './actions.ts';
import { CONVERSATIONS } from './conversations.ts';
import { EXAMPLE_OWNER } from './repositories.ts';

export { placeExampleRepositories, placeOlderContext } from './repositories.ts';
export { connectExampleServers } from './server.ts';
export { placeExampleSkill } from './skills.ts';

export const EXAMPLE_ACCOUNT = 'robin@studio.example';

const DAY = 24 * 60 * 60_000;
const daysAgo = (days: number) => new Date(Date.now() - days * DAY);

/** Fills an empty database with one account and a workspace to try everything in. */
export async function seedExample(
  database: Database,
  signIn: SignIn,
  password: string,
): Promise<void> {
  // Left behind by a first start that was ended halfway.
  await database.deleteFrom('users').where('email', '=', EXAMPLE_ACCOUNT).execute();
  const user = await signIn.createAccount({ email: EXAMPLE_ACCOUNT, name: 'Robin Vale', password });
  await transaction(database, async (open) => {
    await open.updateTable('users').set({ github_login: EXAMPLE_OWNER }).execute();
    await open
      .insertInto('github_accounts')
      .values({ login: EXAMPLE_OWNER, user_id: user.id, key_hash: hashOf(password) })
      .onConflict((conflict) =>
        conflict.column('login').doUpdateSet({ user_id: user.id, key_hash: hashOf(password) }),
      )
      .execute();
    const { id: workspace } = await open
      .insertInto('workspaces')
      .values({ name: 'Vale Studio' })
      .returning('id')
      .executeTakeFirstOrThrow();
    await open
      .insertInto('members')
      .values({ workspace_id: workspace, user_id: user.id, role: 'owner' })
      .execute();
    const servers = await seedHostings(open, workspace);
    const websites = await seedWebsites(open, workspace, servers);
    await seedActions(open, workspace, websites);
    await seedConversations(open, workspace, user.id, websites);
  });
  await seedSupportAccount(database, signIn, password);
}

/** Whoever tries the example can also be our support, and prepare a workspace for a client. */
async function seedSupportAccount(database: Database, signIn: SignIn, password: string) {
  await database.deleteFrom('users').where('email', '=', SUPPORT_ADDRESS).execute();
  const { id } = await signIn.createAccount({
    email: SUPPORT_ADDRESS,
    name: 'Brightfen support',
    password,
  });
  await database.updateTable('users').set({ email_verified: true }).where('id', '=', id).execute();
}

type Servers = Map<string, { hosting: string; server: string }>;

async function seedHostings(open: Database, workspace: string): Promise<Servers> {
  const servers: Servers = new Map();
  for (const { name, provider, hostname } of EXAMPLE_HOSTINGS) {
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

async function seedWebsites(
  open: Database,
  workspace: string,
  servers: Servers,
): Promise<Map<string, string>> {
  const websites = new Map<string, string>();
  for (const { name, host, hosting, wordpress, studied, stagingOf } of EXAMPLE_WEBSITES) {
    const place = servers.get(hosting);
    if (!place) continue;
    const sitePath = exampleSitePath('/home/studio', host);
    const verification: Website['verification'] = { wordpress, wpCli: '2.12.0', sitePath };
    const { id } = await open
      .insertInto('websites')
      .values({
        workspace_id: workspace,
        hosting_id: place.hosting,
        name,
        url: `https://${host}`,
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
        site_path: sitePath,
      })
      .execute();
    websites.set(host, id);
  }
  return websites;
}

async function seedConversations(
  open: Database,
  workspace: string,
  userId: string,
  websites: Map<string, string>,
): Promise<void> {
  for (const { title, website, daysAgo: days, messages } of CONVERSATIONS) {
    const { id: chat } = await open
      .insertInto('chats')
      .values({
        workspace_id: workspace,
        user_id: userId,
        site_id: (website && websites.get(website)) ?? null,
        title,
        created_at: daysAgo(days),
      })
      .returning('id')
      .executeTakeFirstOrThrow();
    for (const [turn, content] of messages.entries()) {
      const reply = turn % 2 === 1;
      await open
        .insertInto('messages')
        .values({
          id: randomUUID(),
          chat_id: chat,
          role: reply ? 'assistant' : 'user',
          content,
          provider: reply ? 'claude-code' : null,
          status: 'complete',
        })
        .execute();
    }
  }
}
