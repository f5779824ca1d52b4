import { randomUUID } from 'node:crypto';
import type { workspaceRequests } from '../../shared/cloud/index.ts';
import { transaction } from '../database/index.ts';
import { answeredOnce } from '../http/answered-once.ts';
import type { Routes } from '../http/route.ts';
import { inWorkspace, signedIn } from '../rights/index.ts';
import { createWorkspace } from '../team/new-workspace.ts';
import { readSnapshot } from '../workspace/snapshot.ts';

export const workspaceRoutes: Routes<typeof workspaceRequests> = {
  list: signedIn(async ({ database, user }) => {
    const joined = await database
      .selectFrom('current_members')
      .innerJoin('workspaces', 'workspaces.id', 'current_members.workspace_id')
      .select(['id', 'name', 'role', 'release_ring'])
      .where('user_id', '=', user.id)
      .orderBy('current_members.created_at')
      .execute();
    const shared = await database
      .selectFrom('workspaces')
      .select(['id', 'name', 'release_ring'])
      .where('id', 'in', (grants) =>
        grants
          .selectFrom('resource_grants')
          .select('workspace_id')
          .where('user_id', '=', user.id)
          .where('access', '!=', 'none'),
      )
      .orderBy('created_at')
      .execute();
    return {
      workspaces: [
        ...joined.map((workspace) => ({ ...workspace, shared: false })),
        ...shared
          .filter(({ id }) => !joined.some((workspace) => workspace.id === id))
          .map((workspace) => ({ ...workspace, shared: true, role: 'reviewer' as const })),
      ],
    };
  }),

  create: signedIn(({ database, user, body: { name, requestId = randomUUID() } }) =>
    transaction(database, async (open) => {
      const made = await answeredOnce(open, { requestId, userId: user.id }, () =>
        createWorkspace(open, name, user.id),
      );
      await open
        .updateTable('workspaces')
        .set({ name })
        .where('id', '=', made.id)
        .where('id', 'in', (own) =>
          own
            .selectFrom('members')
            .select('workspace_id')
            .where('user_id', '=', user.id)
            .where('role', '=', 'owner'),
        )
        .execute();
      return made;
    }),
  ),

  snapshot: inWorkspace('see', ({ database, user, access }) =>
    readSnapshot(database, access, user.id),
  ),

  chooseReleaseChannel: inWorkspace('manage', async ({ database, parts, body: { channel } }) => {
    await database
      .updateTable('workspaces')
      .set({ release_ring: channel === 'beta' ? 'team' : 'stable' })
      .where('id', '=', parts.org)
      .execute();
    return {};
  }),
};
