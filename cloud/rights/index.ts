// Who may send which request. Every route is made by one of the three functions below.
import type { AccessLevel, CloudRequest, User } from '../../shared/cloud/index.ts';
import type { Database } from '../database/index.ts';
import { notFound, Refusal } from '../http/refusal.ts';
import type { Answering, Route, Visit } from '../http/route.ts';
import { type Access, atLeast, readAccess } from './access.ts';

export { Access, atLeast, highest, readAccess } from './access.ts';

/** Signed in or not. */
export const anyone = <Row extends CloudRequest>(
  answer: Answering<Row, { user: User | null }>,
): Route<Row> => ({ admit: async ({ user }) => ({ user }), answer });

export const signedIn = <Row extends CloudRequest>(
  answer: Answering<Row, { user: User }>,
): Route<Row> => ({ admit: async (visit) => ({ user: userOf(visit) }), answer });

/**
 * - see: whoever sees the workspace, and the website, hosting or conversation that the path names;
 * - write: whoever may change the context of the website that the path names;
 * - edit: owner, admin, editor and support account, where they may work on what the path names;
 * - manage: owner and admin.
 */
export type Right = 'see' | 'write' | 'edit' | 'manage';

/** For paths below "/api/workspaces/{org}". What a person may not see does not exist for them. */
export const inWorkspace = <Row extends CloudRequest>(
  right: Right,
  answer: Answering<Row, { user: User; access: Access }>,
): Route<Row> => ({
  async admit(visit) {
    const user = userOf(visit);
    const { org = '', site, hosting, chat } = visit.parts;
    const access = await readAccess(visit.database, org, user.id);
    if (!access) throw notFound('workspace');
    const level = site
      ? access.toSite(await visibleSite(visit.database, access, site))
      : hosting
        ? await hostingLevel(visit, access, hosting)
        : 'operate';
    if (chat) await admitToChat(visit, access, chat, user);
    if ((right === 'edit' && !access.edits) || (right === 'manage' && !access.manages))
      throw new Refusal(403, 'Your role in this workspace does not allow this.');
    const wanted = right === 'see' ? 'view' : right === 'write' ? 'context-edit' : 'operate';
    if (!atLeast(level, wanted)) throw new Refusal(403, 'You can view this, but not change it.');
    return { user, access };
  },
  answer,
});

function userOf({ user }: Visit): User {
  if (!user) throw new Refusal(401, 'Sign in to continue.');
  return user;
}

/** A website of the workspace, as far as the person may see it at all. */
export async function visibleSite(database: Database, access: Access, id: string) {
  const site = await database
    .selectFrom('websites')
    .select(['id', 'hosting_id', 'status'])
    .where('id', '=', id)
    .where('workspace_id', '=', access.workspaceId)
    .executeTakeFirst();
  if (!site || !atLeast(access.toSite(site), 'view')) throw notFound('website');
  return site;
}

async function hostingLevel({ database }: Visit, access: Access, id: string): Promise<AccessLevel> {
  const hosting = await database
    .selectFrom('hostings')
    .select('id')
    .where('id', '=', id)
    .where('workspace_id', '=', access.workspaceId)
    .executeTakeFirst();
  if (!hosting || !atLeast(access.toHosting(id), 'view')) throw notFound('hosting');
  return access.toHosting(id);
}

/** A conversation belongs to one person, and ends for them with their access to its website. */
async function admitToChat(
  { database }: Visit,
  access: Access,
  id: string,
  user: User,
): Promise<void> {
  const chat = await database
    .selectFrom('chats')
    .leftJoin('websites', 'websites.id', 'chats.site_id')
    .select(['chats.site_id', 'websites.hosting_id'])
    .where('chats.id', '=', id)
    .where('chats.workspace_id', '=', access.workspaceId)
    .where('chats.user_id', '=', user.id)
    .executeTakeFirst();
  const { site_id, hosting_id } = chat ?? {};
  const seen =
    !site_id || !hosting_id || atLeast(access.toSite({ id: site_id, hosting_id }), 'view');
  if (!chat || !seen) throw notFound('conversation');
}
