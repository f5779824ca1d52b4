import { randomUUID } from 'node:crypto';
import { hashOf } from '../../shared/hash.ts';
import { SUPPORT_ADDRESS } from '../../shared/product.ts';
import { type Database, transaction } from '../database/index.ts';
import type { SignIn } from '../sign-in/index.ts';
import { seedActions } from './actions.ts';
import { CONVERSATIONS } from './conversations.ts';
import { EXAMPLE_OWNER } from './repositories.ts';
import { daysAgo, seedHostings, seedWebsites } from './websites.ts';

export { EXAMPLE_CLIENT, placeHandedOverWebsite } from './handed-over.ts';
export {
  connectExampleGitHub,
  placeExampleRepositories,
  placeOlderContext,
} from './repositories.ts';
export { connectExampleServers } from './server.ts';
export { placeExampleSkill } from './skills.ts';

export const EXAMPLE_ACCOUNT = 'robin@studio.example';

/** Fills an empty database with one account and a workspace to try everything in. */
export async function seedExample(
  database: Database,
  signIn: SignIn,
  password: string,
): Promise<void> {
  // Left behind by a first start that was ended halfway.
  await database.deleteFrom('users').where('email', '=', EXAMPLE_ACCOUNT).execute();
  const { user } = await signIn.createAccount({
    email: EXAMPLE_ACCOUNT,
    name: 'Robin Vale',
    password,
  });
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
  const { user } = await signIn.createAccount({
    email: SUPPORT_ADDRESS,
    name: 'Brightfen support',
    password,
  });
  await database
    .updateTable('users')
    .set({ email_verified: true })
    .where('id', '=', user.id)
    .execute();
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
