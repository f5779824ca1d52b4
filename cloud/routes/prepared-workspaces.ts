import type { preparedWorkspaceRequests } from '../../shared/cloud/index.ts';
import { endLostAccess } from '../agent-tools/index.ts';
import { demandNothingBeyond, hostingsLeadingBeyond } from '../hostings/index.ts';
import { Refusal } from '../http/refusal.ts';
import type { Routes } from '../http/route.ts';
import { type Access, inWorkspace, signedIn } from '../rights/index.ts';
import {
  changeSupportCase,
  correctOwner,
  inviteOwner,
  isPrepared,
  prepareWorkspace,
  reviewPreparation,
  revokeOwnerInvitation,
} from '../team/prepared-workspaces.ts';

export const preparedWorkspaceRoutes: Routes<typeof preparedWorkspaceRequests> = {
  prepare: signedIn(async ({ database, user, body }) => ({
    workspaceId: await prepareWorkspace(database, user.id, body),
  })),

  verifyPreparation: inWorkspace('edit', async (request) => {
    const { database, access, body } = request;
    demandRole(access, 'support');
    await demandNothingBeyond(request, access.workspaceId);
    await reviewPreparation(database, access.workspaceId, body.siteId);
    return {};
  }),

  savedAccess: inWorkspace('manage', async (request) => {
    const { database, access } = request;
    const isHandedOver =
      access.role === 'owner' && (await isPrepared(database, access.workspaceId));
    return {
      leadingBeyond: isHandedOver ? await hostingsLeadingBeyond(request, access.workspaceId) : [],
    };
  }),

  inviteOwner: inWorkspace('edit', async (request) => {
    const { access } = request;
    demandRole(access, 'support');
    // Hostings may have been added since the preparation was verified.
    await demandNothingBeyond(request, access.workspaceId);
    return inviteOwner(request, access.workspaceId);
  }),
  correctOwner: inWorkspace('edit', async ({ database, access, body }) => {
    demandRole(access, 'support');
    await correctOwner(database, access.workspaceId, body.ownerEmail);
    return {};
  }),
  revokeOwnerInvitation: inWorkspace('edit', async ({ database, access }) => {
    demandRole(access, 'support');
    await revokeOwnerInvitation(database, access.workspaceId);
    return {};
  }),

  supportCase: inWorkspace('manage', async (request) => {
    const { database, access, user, body } = request;
    demandRole(access, 'owner');
    const { reason } = body;
    // An earlier case has ended by itself, with whatever support had ordered then.
    await endLostAccess(request, access.workspaceId);
    await changeSupportCase(database, access.workspaceId, { owner: user, reason });
    await endLostAccess(request, access.workspaceId);
    return {};
  }),
};

function demandRole(access: Access, role: 'owner' | 'support') {
  if (access.role !== role)
    throw new Refusal(403, 'Your role in this workspace does not allow this.');
}
