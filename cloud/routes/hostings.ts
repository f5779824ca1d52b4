import type { hostingRequests } from '../../shared/cloud/index.ts';
import { transaction } from '../database/index.ts';
import type { Routes } from '../http/route.ts';
import { inWorkspace } from '../rights/index.ts';

export const hostingRoutes: Routes<typeof hostingRequests> = {
  create: inWorkspace('edit', ({ database, user, access, body }) =>
    transaction(database, async (open) => {
      const { id } = await open
        .insertInto('hostings')
        .values({ workspace_id: access.workspaceId, ...body })
        .returning('id')
        .executeTakeFirstOrThrow();
      // Whoever adds a hosting works on it, also where the role alone does not reach it.
      if (access.everywhere !== 'operate')
        await open
          .insertInto('resource_grants')
          .values({
            workspace_id: access.workspaceId,
            user_id: user.id,
            hosting_id: id,
            site_id: null,
            access: 'operate',
          })
          .execute();
      return { ok: true as const, id };
    }),
  ),

  rename: inWorkspace('edit', async ({ database, parts, body: { name } }) => {
    await database.updateTable('hostings').set({ name }).where('id', '=', parts.hosting).execute();
    return {};
  }),
};
