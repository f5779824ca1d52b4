import type { teamRequests } from '../../shared/cloud/index.ts';
import { endLostAccess } from '../agent-tools/index.ts';
import { type Database, transaction } from '../database/index.ts';
import { judgeAnew } from '../hostings/index.ts';
import { changedElsewhere, Refusal } from '../http/refusal.ts';
import type { Routes } from '../http/route.ts';
import { inWorkspace, visibleSite } from '../rights/index.ts';
import { invite } from '../team/invitations.ts';
import { readMemberAccess, setDirectAccess } from '../team/member-access.ts';
import { endCaseWithoutSupport } from '../team/prepared-workspaces.ts';
import { readSharing, shareResource } from '../team/sharing.ts';

const isMember = async (database: Database, workspace: string, userId: string) =>
  (await database
    .selectFrom('members')
    .select('role')
    .where('workspace_id', '=', workspace)
    .where('user_id', '=', userId)
    .executeTakeFirst()) !== undefined;

export const teamRoutes: Routes<typeof teamRequests> = {
  invite: inWorkspace('manage', async (request) => {
    const email = request.body.email.toLowerCase();
    const member = await request.database
      .selectFrom('current_members')
      .innerJoin('users', 'users.id', 'user_id')
      .select('user_id')
      .where('workspace_id', '=', request.access.workspaceId)
      .where('email', '=', email)
      .executeTakeFirst();
    if (member) throw new Refusal(400, `${email} already belongs to this workspace.`);
    const { parts, body, user } = request;
    const invitation = { workspaceId: parts.org, email, role: body.role, sent_by: user.id };
    // By an address the app knows that somebody was invited; it shows none.
    return { url: `${request.origin}/sign-in`, ...(await invite(request, invitation)) };
  }),

  cancelInvitation: inWorkspace('manage', async ({ database, access, parts }) => {
    // One that is gone already can let nobody in, either.
    await database
      .deleteFrom('invitations')
      .where('id', '=', parts.invitation)
      .where('workspace_id', '=', access.workspaceId)
      .where('role', '!=', 'owner')
      .execute();
    return {};
  }),

  removeMember: inWorkspace('see', async (request) => {
    const { database, user, access, parts } = request;
    if (!access.manages && parts.user !== user.id)
      throw new Refusal(403, 'Only owners and administrators can remove teammates.');
    await transaction(database, async (open) => {
      const removed = await open
        .deleteFrom('members')
        .where('workspace_id', '=', access.workspaceId)
        .where('user_id', '=', parts.user)
        .where('role', '!=', 'owner')
        .returning('role')
        .executeTakeFirst();
      // Where somebody else was quicker, the person is gone as well.
      if (!removed && (await isMember(open, access.workspaceId, parts.user)))
        throw new Refusal(400, 'This person cannot be removed from the workspace.');
      await endCaseWithoutSupport(open, access.workspaceId);
      await open
        .deleteFrom('resource_grants')
        .where('workspace_id', '=', access.workspaceId)
        .where('user_id', '=', parts.user)
        .execute();
      // Also those to them: each would be a way back.
      await open
        .deleteFrom('invitations')
        .where('workspace_id', '=', access.workspaceId)
        .where(({ or, eb, selectFrom }) =>
          or([
            eb('sent_by', '=', parts.user),
            eb('email', '=', selectFrom('users').select('email').where('id', '=', parts.user)),
          ]),
        )
        .execute();
    });
    await endLostAccess(request, request.parts.org);
    return {};
  }),

  memberAccess: inWorkspace('manage', ({ database, user, parts }) =>
    readMemberAccess(database, parts.org, parts.user, user.id),
  ),

  changeAccess: inWorkspace('manage', async (request) => {
    const { database, user, access, parts, body: change } = request;
    if (change.kind === 'site' && change.access === 'operate') {
      await visibleSite(database, access, change.id);
      await judgeAnew(request, change.id);
    }
    const after = await transaction(database, async (open) => {
      const before = await readMemberAccess(open, parts.org, parts.user, user.id);
      if (!(change.kind === 'role' ? before.roleEditable : before.editable))
        throw new Refusal(403, 'The access of this person cannot be changed here.');
      const changed = await open
        .updateTable('members')
        .set((row) => ({
          access_revision: row('access_revision', '+', 1),
          ...(change.kind === 'role' && { role: change.role }),
          ...(change.kind === 'workspace' && { all_sites: change.allSites }),
        }))
        .where('workspace_id', '=', parts.org)
        .where('user_id', '=', parts.user)
        .where('access_revision', '=', change.revision)
        .returning('user_id')
        .executeTakeFirst();
      if (!changed) throw changedElsewhere('access');
      if (change.kind === 'hosting' || change.kind === 'site')
        await setDirectAccess(open, parts.org, parts.user, before, change);
      return readMemberAccess(open, parts.org, parts.user, user.id);
    });
    await endLostAccess(request, request.parts.org);
    return after;
  }),

  siteSharing: inWorkspace('manage', ({ database, parts }) =>
    readSharing(database, 'site_id', parts.site),
  ),
  shareSite: inWorkspace('manage', async (request) => {
    await judgeAnew(request, request.parts.site);
    return shareResource(request, { site_id: request.parts.site }, request.body.email);
  }),
  removeSiteGrant: inWorkspace('manage', async (request) => {
    const { database, parts } = request;
    await database
      .deleteFrom('resource_grants')
      .where('id', '=', parts.grant)
      .where('site_id', '=', parts.site)
      .execute();
    await endLostAccess(request, request.parts.org);
    return {};
  }),
  cancelSiteInvitation: inWorkspace('manage', async ({ database, parts }) => {
    await database
      .deleteFrom('invitations')
      .where('id', '=', parts.invitation)
      .where('site_id', '=', parts.site)
      .execute();
    return {};
  }),

  hostingSharing: inWorkspace('manage', ({ database, parts }) =>
    readSharing(database, 'hosting_id', parts.hosting),
  ),
  shareHosting: inWorkspace('manage', (request) =>
    shareResource(request, { hosting_id: request.parts.hosting }, request.body.email),
  ),
  removeHostingGrant: inWorkspace('manage', async (request) => {
    const { database, parts } = request;
    await database
      .deleteFrom('resource_grants')
      .where('id', '=', parts.grant)
      .where('hosting_id', '=', parts.hosting)
      .execute();
    await endLostAccess(request, request.parts.org);
    return {};
  }),
  cancelHostingInvitation: inWorkspace('manage', async ({ database, parts }) => {
    await database
      .deleteFrom('invitations')
      .where('id', '=', parts.invitation)
      .where('hosting_id', '=', parts.hosting)
      .execute();
    return {};
  }),
};
