import { type Database, transaction } from '../database/index.ts';

/** The workspace that a new account begins in. It is made for whoever belongs to none, and carries their name. */
export const firstWorkspace = (database: Database, user: { id: string; name: string }) =>
  transaction(database, async (open) => {
    // Two pages that ask at once get the same one.
    await open.selectFrom('users').select('id').where('id', '=', user.id).forUpdate().execute();
    const known = await open
      .selectFrom('members')
      .select('workspace_id')
      .where('user_id', '=', user.id)
      .orderBy('created_at')
      .limit(1)
      .executeTakeFirst();
    return known?.workspace_id ?? (await createWorkspace(open, user.name, user.id)).id;
  });

/** Whoever creates a workspace owns it. */
export async function createWorkspace(open: Database, name: string, userId: string) {
  const workspace = await open
    .insertInto('workspaces')
    .values({ name })
    .returning('id')
    .executeTakeFirstOrThrow();
  await open
    .insertInto('members')
    .values({ workspace_id: workspace.id, user_id: userId, role: 'owner' })
    .execute();
  return workspace;
}
