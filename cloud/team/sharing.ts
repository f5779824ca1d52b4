/*
 * Lists who has direct access to one website or hosting, and invites further people to it by email
 * address. Sharing writes no grant here: it goes through `invite`, and the list puts existing
 * grants and open invitations side by side. A website has to pass a check of its stored server
 * access first, while a hosting goes straight to the invitation.
 */
import { hasOwnServerAccess, type SharingList, type User } from '../../shared/cloud/index.ts';
import { keyState } from '../base/records.ts';
import type { Database } from '../database/index.ts';
import { Refusal } from '../http/refusal.ts';
import type { Sendable, Services } from '../http/route.ts';
import type { Access } from '../rights/index.ts';
import { invite, openInvitations } from './invitations.ts';

/** With whom one website or hosting is shared directly. */
export async function readSharing(
  database: Database,
  kind: 'site_id' | 'hosting_id',
  id: string,
): Promise<Sendable<SharingList>> {
  // Rows whose access is `none` stay out, so a person listed here can do at least something.
  const grants = await database
    .selectFrom('resource_grants')
    .innerJoin('users', 'users.id', 'user_id')
    .select(['resource_grants.id', 'email', 'access'])
    .where(kind, '=', id)
    .where('access', '!=', 'none')
    .orderBy('resource_grants.created_at')
    .execute();
  const invitations = await openInvitations(database)
    .select(['id', 'email', 'expires_at'])
    .where(kind, '=', id)
    .orderBy('created_at')
    .execute();
  // The invitation query selects no access, so each entry gets `operate` here.
  return {
    grants,
    invitations: invitations.map((entry) => ({ ...entry, access: 'operate' as const })),
  };
}

export async function shareResource(
  services: Services & { access: Access; user: User },
  resource: { site_id: string } | { hosting_id: string },
  address: string,
): Promise<{ email: string; delivery: string }> {
  const { database, access, user } = services;
  // Checked before `invite`, so a refused website leaves no invitation behind.
  if ('site_id' in resource && !(await isSharedAlone(database, resource.site_id)))
    throw new Refusal(
      400,
      'Sharing one website needs server access of its own for that website, which is not set up yet.',
    );
  const email = address.toLowerCase();
  // The spread adds `site_id` or `hosting_id`, the same names by which `readSharing` filters
  // invitations.
  const { delivery } = await invite(services, {
    workspaceId: access.workspaceId,
    email,
    role: 'reviewer',
    sent_by: user.id,
    ...resource,
  });
  return { email, delivery };
}

/** Work on such a website does not reach the other websites of its hosting. */
async function isSharedAlone(database: Database, siteId: string): Promise<boolean> {
  const login = await database
    .selectFrom('website_keys')
    .select(['state', 'look_again_at'])
    .where('site_id', '=', siteId)
    .executeTakeFirst();
  const account = await database
    .selectFrom('website_grants')
    .select(['state', 'enforcement'])
    .where('site_id', '=', siteId)
    .executeTakeFirst();
  // Either row may be absent; without a key row, `keyState` is not called and undefined is passed
  // on.
  return hasOwnServerAccess(login && { state: keyState(login) }, account);
}
