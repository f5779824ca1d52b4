import { bundle } from '../content/index.ts';
import type { WorkspaceSnapshot } from '../shared/cloud/index.ts';
import type { Database, Row } from './database/index.ts';
import { handedOverTo } from './handed-over.ts';
import { KEY_PROVIDERS } from './hostings/index.ts';
import type { Sendable } from './http/route.ts';
import { openInvitations } from './invitations.ts';
import { readPreparation } from './prepared-workspaces.ts';
import { type Access, atLeast } from './rights/index.ts';
import { savedScheduleRows } from './schedule-rows.ts';
import { isVisible, skillNames } from './skills/index.ts';

/**
 * All that a person may see of a workspace. It is read several times a minute, so the number of queries
 * does not depend on how much there is.
 */
export async function readSnapshot(
  database: Database,
  access: Access,
  userId: string,
): Promise<Sendable<WorkspaceSnapshot>> {
  const workspace = access.workspaceId;
  // Together, so that what large workspaces ask for at the same moment comes in between once and not before each.
  const [
    allSites,
    allHostings,
    servers,
    environments,
    grants,
    keys,
    chats,
    allSchedules,
    { skills, uses },
    { members, invites },
    handedOver,
    preparation,
  ] = await Promise.all([
    database
      .selectFrom('websites')
      .selectAll()
      .where('workspace_id', '=', workspace)
      .orderBy('created_at')
      .execute(),
    database
      .selectFrom('hostings')
      .select(['id', 'name', 'provider', 'status', 'verified_at', 'connection'])
      .where('workspace_id', '=', workspace)
      .orderBy('created_at')
      .execute(),
    database
      .selectFrom('hosting_servers')
      .innerJoin('hostings', 'hostings.id', 'hosting_id')
      .selectAll('hosting_servers')
      .where('workspace_id', '=', workspace)
      .orderBy('hosting_servers.name')
      .execute(),
    database
      .selectFrom('site_environments')
      .innerJoin('websites', 'websites.id', 'site_id')
      .select(['site_id', 'hosting_id', 'server_id', 'environment', 'revision', 'site_path'])
      .where('workspace_id', '=', workspace)
      .execute(),
    database
      .selectFrom('website_grants')
      .innerJoin('websites', 'websites.id', 'site_id')
      .selectAll('website_grants')
      .where('workspace_id', '=', workspace)
      .execute(),
    database
      .selectFrom('website_keys')
      .innerJoin('websites', 'websites.id', 'site_id')
      .select(['site_id', 'state', 'reaches', 'reason', 'checked_at'])
      .where('workspace_id', '=', workspace)
      .execute(),
    ownChats(database, workspace, userId),
    savedScheduleRows(database)
      .where('schedules.workspace_id', '=', workspace)
      .orderBy('schedules.created_at')
      .execute(),
    skillNames(database, workspace),
    access.shared ? { members: [], invites: [] } : readTeam(database, workspace),
    handedOverTo(database, workspace, userId),
    access.shared ? undefined : readPreparation(database, workspace),
  ]);
  const sites = allSites.filter((site) => atLeast(access.toSite(site), 'view'));
  const seen = new Set(sites.map(({ id }) => id));
  const ofSeenSite = ({ site_id }: { site_id: string }) => seen.has(site_id);
  const hosting = allHostings.filter(({ id }) => atLeast(access.toHosting(id), 'view'));
  const seenHostings = new Set(hosting.map(({ id }) => id));
  const schedules = allSchedules.filter(ofSeenSite);
  const siteSkills = uses.filter(ofSeenSite);

  return {
    role: access.role,
    shared: access.shared,
    sites: sites.map(websiteRecord),
    hosting,
    hosting_servers: servers.filter(({ hosting_id }) => seenHostings.has(hosting_id)),
    site_environments: environments.filter(ofSeenSite),
    website_grants: grants.filter(ofSeenSite),
    website_keys: keys.filter(ofSeenSite).map(({ reaches, reason, checked_at, ...key }) => ({
      ...key,
      ...(reaches !== null && { reaches }),
      ...(reason !== null && { reason }),
      ...(checked_at !== null && { checked_at }),
    })),
    website_key_providers: [...KEY_PROVIDERS],
    chats: chats.filter(({ site_id }) => !site_id || seen.has(site_id)).map(chatRecord),
    members,
    invites,
    skills: skills.filter(isVisible(access, [...seen], siteSkills)),
    skill_catalog: bundle.library.map(({ key, name, version, kind, category, description }) => ({
      key,
      name,
      version,
      kind,
      category,
      description,
    })),
    schedules: schedules.map(
      ({ id, name, skill_id, site_id, status, cadence, timezone, next_due }) => ({
        id,
        name,
        skill_id,
        site_id,
        status,
        cadence,
        timezone,
        next_due,
      }),
    ),
    schedule_sites: schedules.map(({ id, site_id }) => ({ schedule_id: id, site_id })),
    site_skills: siteSkills,
    handoff_sites: handedOver.flatMap(({ site_id, owner, name, state }) => {
      const site = sites.find(({ id }) => id === site_id);
      if (!site) return [];
      return {
        siteId: site_id,
        connectionReady: site.status === 'verified',
        repository: `${owner}/${name}`,
        state: state ?? 'open',
      };
    }),
    ...(preparation && { client_onboarding: preparation }),
  };
}

/** Those that the person has begun, and Actions' that they have written in. */
const ownChats = (database: Database, workspace: string, userId: string) =>
  database
    .selectFrom('chats')
    .select(CHAT_FIELDS)
    .where('workspace_id', '=', workspace)
    .where((chat) =>
      chat.or([
        chat('user_id', '=', userId).and('task_id', 'is', null),
        // An Action's conversation is listed for those who have written in it.
        chat('task_id', 'is not', null).and(
          chat.exists(
            chat
              .selectFrom('messages')
              .select('messages.id')
              .whereRef('chat_id', '=', 'chats.id')
              .where('writer_id', '=', userId),
          ),
        ),
      ]),
    )
    .orderBy('created_at', 'desc')
    .execute();

async function readTeam(database: Database, workspace: string) {
  const members = await database
    .selectFrom('current_members')
    .innerJoin('users', 'users.id', 'user_id')
    .select(['user_id', 'email', 'role'])
    .where('workspace_id', '=', workspace)
    .orderBy('current_members.created_at')
    .execute();
  const invites = await openInvitations(database)
    .select(['id', 'email', 'role', 'expires_at', 'delivery'])
    .where('workspace_id', '=', workspace)
    .where('hosting_id', 'is', null)
    .where('site_id', 'is', null)
    .orderBy('created_at')
    .execute();
  return { members, invites };
}

/** A website as callers know it. */
export function websiteRecord(row: Row<'websites'>): Sendable<WorkspaceSnapshot['sites'][number]> {
  const { workspace_id, former_status, production_site_id, created_at, ...website } = row;
  return { ...website, trellane_site_id: production_site_id };
}

/** What of a conversation its record is made of. */
export const CHAT_FIELDS = [
  'id',
  'site_id',
  'title',
  'user_id',
  'created_at',
  'onboarding_version',
] as const;

/** A conversation as callers know it. */
export const chatRecord = ({
  onboarding_version,
  ...chat
}: Pick<Row<'chats'>, (typeof CHAT_FIELDS)[number]>): Sendable<
  WorkspaceSnapshot['chats'][number]
> => ({
  ...chat,
  ...(onboarding_version !== null && { onboarding_version }),
});
