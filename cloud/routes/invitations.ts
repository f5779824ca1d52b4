import type { invitationRequests, User, WorkspaceRole } from '../../shared/cloud/index.ts';
import { endLostAccess } from '../agent-tools/index.ts';
import { type Database, type Row, transaction } from '../database/index.ts';
import { forgetLists, lookAgain, soon } from '../hostings/index.ts';
import { Refusal } from '../http/refusal.ts';
import type { Routes } from '../http/route.ts';
import { anyone, signedIn } from '../rights/index.ts';
import { openInvitation, provesAddress, usedInvitation } from '../team/invitations.ts';
import { claimed, decideOwner, endCaseWithoutSupport } from '../team/prepared-workspaces.ts';

export const invitationRoutes: Routes<typeof invitationRequests> = {
  preview: anyone(async ({ database, user, body }) => {
    const invitation = await invitationOf(database, body.token, user);
    const { workspace_id, hosting_id, site_id, email, role } = invitation;
    const named = (table: 'workspaces' | 'hostings' | 'websites', id: string) =>
      database.selectFrom(table).select('name').where('id', '=', id).executeTakeFirstOrThrow();
    return {
      email,
      workspace: (await named('workspaces', workspace_id)).name,
      role,
      ownerClaim: role === 'owner',
      ...(site_id && {
        resourceKind: 'site' as const,
        resourceName: (await named('websites', site_id)).name,
      }),
      ...(hosting_id && {
        resourceKind: 'hosting' as const,
        resourceName: (await named('hostings', hosting_id)).name,
      }),
    };
  }),

  accept: signedIn(async (request) => {
    const { database, user, body } = request;
    const invitation = await ownInvitation(database, body.token, user);
    const { workspace_id, hosting_id, site_id, role, used_by } = invitation;
    if (role === 'owner') throw unusable();
    // Days may have passed since the website was shared.
    if (!used_by && site_id) await soon(lookAgain(request, site_id));
    if (!used_by)
      await transaction(database, async (open) => {
        await useUp(open, invitation, user.id);
        if (hosting_id || site_id) await grant(open, invitation, user.id);
        else await join(open, invitation, user.id);
        await endCaseWithoutSupport(open, workspace_id);
      });
    // Support may have had more in its case than it has as a teammate.
    await endLostAccess(request, workspace_id);
    return { orgId: workspace_id, ...(site_id && { siteId: site_id }) };
  }),

  claim: signedIn(async (request) => {
    const { database, user, body } = request;
    const invitation = await ownInvitation(database, body.token, user);
    if (invitation.role !== 'owner') throw unusable();
    if (!invitation.used_by)
      await decideOwner(database, invitation.workspace_id, () =>
        transaction(database, async (open) => {
          await useUp(open, invitation, user.id);
          await join(open, invitation, user.id);
          if (!(await claimed(open, invitation.workspace_id, invitation.email))) throw unusable();
          await forgetLists(open, invitation.workspace_id);
        }),
      );
    // Our support has prepared it, and works there no more.
    await endLostAccess(request, invitation.workspace_id);
    return { workspaceId: invitation.workspace_id };
  }),
};

type Invitation = Row<'invitations'>;

/** The page recognises an invitation that is over by these words. */
const unusable = () =>
  new Refusal(404, 'This invitation is invalid, expired or already used. Ask for a new one.');

/** Whoever has joined by it may open it again: the answer to the first time may have been lost. */
async function invitationOf(database: Database, token: string, user: User | null) {
  const invitation =
    (await openInvitation(database, token)) ??
    (user && (await usedInvitation(database, token, user.id)));
  if (!invitation) throw unusable();
  return invitation;
}

async function ownInvitation(database: Database, token: string, user: User) {
  const invitation = await invitationOf(database, token, user);
  if (user.email.toLowerCase() !== invitation.email)
    throw new Refusal(
      403,
      `This invitation is for ${invitation.email}. Sign in with that account.`,
    );
  return invitation;
}

/** Of two people with one link, the second finds it used. */
async function useUp(open: Database, invitation: Invitation, userId: string): Promise<void> {
  const used = await open
    .updateTable('invitations')
    .set({ used_by: userId })
    .where('id', '=', invitation.id)
    .where('used_by', 'is', null)
    .returning('id')
    .executeTakeFirst();
  if (!used) throw unusable();
  if (provesAddress(invitation))
    await open
      .updateTable('users')
      .set({ email_verified: true })
      .where('id', '=', userId)
      .execute();
}

const RANKS: readonly WorkspaceRole[] = ['reviewer', 'editor', 'admin', 'owner'];

/**
 * Somebody who belongs to the workspace already keeps a higher role than the invitation names. Support belongs to it only
 * now, whatever cases it had there.
 */
async function join(open: Database, invitation: Invitation, userId: string): Promise<void> {
  const { workspace_id, role } = invitation;
  await open
    .insertInto('members')
    .values({ workspace_id, user_id: userId, role })
    .onConflict((conflict) =>
      conflict
        .columns(['workspace_id', 'user_id'])
        .doUpdateSet((row) => ({ role, access_revision: row('members.access_revision', '+', 1) }))
        .where('members.role', 'not in', RANKS.slice(RANKS.indexOf(role))),
    )
    .execute();
}

async function grant(open: Database, invitation: Invitation, userId: string): Promise<void> {
  const { workspace_id, hosting_id, site_id } = invitation;
  await open
    .insertInto('resource_grants')
    .values({ workspace_id, user_id: userId, hosting_id, site_id, access: 'operate' })
    .onConflict((conflict) =>
      conflict
        .columns(['user_id', hosting_id ? 'hosting_id' : 'site_id'])
        .doUpdateSet({ access: 'operate', is_given: true }),
    )
    .execute();
}
