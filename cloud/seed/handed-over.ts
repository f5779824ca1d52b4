import { randomUUID } from 'node:crypto';
import { EXAMPLE_HOSTINGS, EXAMPLE_WEBSITES } from '../../shared/example-websites.ts';
import { type Database, transaction } from '../database/index.ts';
import type { SignIn } from '../sign-in/index.ts';
import { EXAMPLE_OWNER } from './repositories.ts';
import { daysAgo, seedHostings, seedWebsites } from './websites.ts';

export const EXAMPLE_CLIENT = 'june@harborbakery.example';

const HOST = 'harborbakery.example';
const REPOSITORY = { owner: EXAMPLE_OWNER, name: 'harbor-bakery', branch: 'main' };

/**
 * Gives the example a client, whose workspace was prepared for her and is hers now. The code of her website still lies
 * with whoever has prepared it. Called again: does nothing.
 */
export async function placeHandedOverWebsite(
  { database, signIn }: { database: Database; signIn: SignIn },
  password: string,
): Promise<void> {
  const placed = await database
    .selectFrom('prepared_workspaces')
    .select('workspace_id')
    .where('owner_email', '=', EXAMPLE_CLIENT)
    .executeTakeFirst();
  if (placed) return;
  // Left behind by a start that was ended halfway.
  await database.deleteFrom('users').where('email', '=', EXAMPLE_CLIENT).execute();
  const { user: client } = await signIn.createAccount({
    email: EXAMPLE_CLIENT,
    name: 'June Hart',
    password,
  });
  await transaction(database, async (open) => {
    const { id: workspace } = await open
      .insertInto('workspaces')
      .values({ name: 'Harbor Bakery' })
      .returning('id')
      .executeTakeFirstOrThrow();
    await open
      .insertInto('members')
      .values({ workspace_id: workspace, user_id: client.id, role: 'owner' })
      .execute();
    const website = EXAMPLE_WEBSITES.filter(({ host }) => host === HOST);
    const server = EXAMPLE_HOSTINGS.filter(({ name }) => name === website[0]?.hosting);
    const sites = await seedWebsites(
      open,
      workspace,
      await seedHostings(open, workspace, server),
      // Its name tells it from the same one among those of whoever has prepared it.
      website.map((site) => ({ ...site, name: 'Harbor Bakery shop' })),
    );
    const known = await open
      .selectFrom('website_repositories')
      .select('github_id')
      .where('owner', '=', REPOSITORY.owner)
      .where('name', '=', REPOSITORY.name)
      .executeTakeFirst();
    await open
      .insertInto('website_repositories')
      .values({ site_id: sites.get(HOST) ?? '', github_id: null, ...known, ...REPOSITORY })
      .execute();
    await open
      .insertInto('prepared_workspaces')
      .values({
        workspace_id: workspace,
        operation_id: randomUUID(),
        owner_email: EXAMPLE_CLIENT,
        reviewed_at: daysAgo(3),
        claimed_at: daysAgo(1),
      })
      .execute();
  });
}
