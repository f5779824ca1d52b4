import { randomUUID } from 'node:crypto';
import { handoffLink, type registrationRequests } from '../../shared/cloud/index.ts';
import type { Database } from '../database/index.ts';
import { notFound } from '../http/refusal.ts';
import type { Routes } from '../http/route.ts';
import { anyone, readAccess, signedIn, visibleSite } from '../rights/index.ts';
import { firstWorkspace } from '../team/new-workspace.ts';

export const registrationRoutes: Routes<typeof registrationRequests> = {
  options: anyone(async ({ isRegistrationOpen }) => ({ enabled: isRegistrationOpen })),

  state: signedIn(async ({ database, user }) => {
    const { email_verified } = await database
      .selectFrom('users')
      .select('email_verified')
      .where('id', '=', user.id)
      .executeTakeFirstOrThrow();
    return { workspaceId: await firstWorkspace(database, user), emailVerified: email_verified };
  }),

  makeHandoff: signedIn(async ({ database, user, body, onDesktopLink }) => {
    const { workspaceId, siteId } = body;
    const access = await readAccess(database, workspaceId, user.id);
    if (!access) throw notFound('workspace');
    if (siteId) await visibleSite(database, access, siteId);
    const id = randomUUID();
    await database
      .insertInto('registration_handoffs')
      .values({ id, user_id: user.id, workspace_id: workspaceId, site_id: siteId ?? null })
      .execute();
    onDesktopLink?.(handoffLink(id));
    return { id };
  }),

  handoff: signedIn(async ({ database, user, parts }) => {
    const { id, workspace_id, site_id, acknowledged } = await ownHandoff(
      database,
      parts.handoff,
      user.id,
    );
    return { id, workspaceId: workspace_id, ...(site_id && { siteId: site_id }), acknowledged };
  }),

  acknowledgeHandoff: signedIn(async ({ database, user, parts }) => {
    await ownHandoff(database, parts.handoff, user.id);
    await database
      .updateTable('registration_handoffs')
      .set({ acknowledged: true })
      .where('id', '=', parts.handoff)
      .execute();
    return {};
  }),
};

/** The id comes from a link that anybody can make somebody else open. */
async function ownHandoff(database: Database, id: string, userId: string) {
  const handoff = await database
    .selectFrom('registration_handoffs')
    .selectAll()
    .where('id', '=', id)
    .where('user_id', '=', userId)
    .executeTakeFirst();
  if (!handoff) throw notFound('set-up link');
  return handoff;
}
