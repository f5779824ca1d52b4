import { bundle } from '../../content/index.ts';
import type { WorkspaceSnapshot } from '../../shared/cloud/index.ts';
import { runsLive } from '../actions/index.ts';
import { CHAT_FIELDS, chatRecord, keyState, WEBSITE_FIELDS } from '../base/records.ts';
import { type Database, together } from '../database/index.ts';
import { KEY_PROVIDERS, reachOfKey, reasonOfKey } from '../hostings/index.ts';
import type { Sendable } from '../http/route.ts';
import { type Access, atLeast } from '../rights/index.ts';
import { savedScheduleRows } from '../schedules/index.ts';
import { isVisible, skillRows, skillUses } from '../skills/index.ts';
import { handedOverTo } from '../team/handed-over.ts';
import { openInvitations } from '../team/invitations.ts';
import { readPreparation } from '../team/prepared-workspaces.ts';
import { ownChats } from './own-chats.ts';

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
  const [allSites, chats, lists] = await Promise.all([
    // These two are long in large workspaces, and come quicker as rows.
    database
      .selectFrom('websites')
      .select(WEBSITE_FIELDS)
      .where('workspace_id', '=', workspace)
      .orderBy('created_at')
      .execute(),
    ownChats(database, workspace, userId)
      .select(CHAT_FIELDS)
      .orderBy('created_at', 'desc')
      .execute(),
    together(database, {
      hosting: database
        .selectFrom('hostings')
        .select(['id', 'name', 'provider', 'status', 'verified_at', 'connection'])
        .where('workspace_id', '=', workspace)
        .orderBy('created_at'),
      servers: database
        .selectFrom('hosting_servers')
        .innerJoin('hostings', 'hostings.id', 'hosting_id')
        .selectAll('hosting_servers')
        .where('workspace_id', '=', workspace)
        .orderBy('hosting_servers.name'),
      environments: database
        .selectFrom('site_environments')
        .innerJoin('websites', 'websites.id', 'site_id')
        .leftJoin('workflow_settings', 'workflow_settings.site_id', 'websites.id')
        .select(['site_environments.site_id', 'hosting_id', 'server_id', 'environment'])
        .select(['site_environments.revision', 'site_path', 'execute', 'delivery'])
        .where('workspace_id', '=', workspace),
      grants: database
        .selectFrom('website_grants')
        .innerJoin('websites', 'websites.id', 'site_id')
        .selectAll('website_grants')
        .where('workspace_id', '=', workspace),
      keys: database
        .selectFrom('websites')
        .leftJoin('website_keys', 'site_id', 'websites.id')
        .leftJoin('websites_without_login as lacking', 'lacking.id', 'websites.id')
        .select(({ fn, val }) => [
          'websites.id as site_id',
          fn.coalesce('state', val('none')).as('state'),
          'reaches',
          'reason',
          'checked_at',
          'look_again_at',
          'hosting_id',
        ])
        .where('workspace_id', '=', workspace)
        .where(({ or, eb }) => or([eb('state', 'is not', null), eb('lacking.id', 'is not', null)])),
      schedules: savedScheduleRows(database)
        .where('schedules.workspace_id', '=', workspace)
        .orderBy('schedules.created_at'),
      skills: skillRows(database, workspace),
      uses: skillUses(database, workspace),
      members: team(database, workspace),
      invites: openInvitations(database)
        .select(['id', 'email', 'role', 'expires_at', 'delivery'])
        .where('workspace_id', '=', workspace)
        .where('hosting_id', 'is', null)
        .where('site_id', 'is', null)
        .orderBy('created_at'),
      prepared: database
        .selectFrom('prepared_workspaces')
        .select('workspace_id')
        .where('workspace_id', '=', workspace),
    }),
  ]);
  const [handedOver, preparation] = lists.prepared.length
    ? await Promise.all([
        handedOverTo(database, workspace, userId),
        access.shared ? undefined : readPreparation(database, workspace),
      ])
    : [[], undefined];
  const sites = allSites.filter((site) => atLeast(access.toSite(site), 'view'));
  const seen = new Set(sites.map(({ id }) => id));
  const ofSeenSite = ({ site_id }: { site_id: string }) => seen.has(site_id);
  const hosting = lists.hosting.filter(({ id }) => atLeast(access.toHosting(id), 'view'));
  const seenHostings = new Set(hosting.map(({ id }) => id));
  const schedules = lists.schedules.filter(ofSeenSite);
  const siteSkills = lists.uses.filter(ofSeenSite);

  return {
    role: access.role,
    shared: access.shared,
    sites,
    ...(!access.shared && allSites.length && !sites.length && { awaits_access: true }),
    hosting,
    hosting_servers: lists.servers.filter(({ hosting_id }) => seenHostings.has(hosting_id)),
    site_environments: lists.environments
      .filter(ofSeenSite)
      .map(({ execute, delivery, ...environment }) => ({
        ...environment,
        runs_live: runsLive({ execute, delivery }),
        orders_live: runsLive({ execute: true, delivery }),
      })),
    website_grants: lists.grants.filter(ofSeenSite),
    website_keys: lists.keys.filter(ofSeenSite).flatMap((key) => {
      const { site_id, hosting_id, checked_at } = key;
      const reaches = reachOfKey(key);
      const opensHosting = access.opens(hosting_id);
      const worksAlone =
        !opensHosting && atLeast(access.toSite({ id: site_id, hosting_id }), 'operate');
      if (key.state === 'none' && !worksAlone) return [];
      const reason = reasonOfKey(key, opensHosting);
      const state = keyState(key);
      return {
        site_id,
        state,
        ...(reaches && { reaches }),
        ...(reason !== null && { reason }),
        ...(checked_at !== null && { checked_at }),
        ...(worksAlone && state !== 'verified' && { keepsOut: true }),
      };
    }),
    website_key_providers: [...KEY_PROVIDERS],
    chats: chats.filter(({ site_id }) => !site_id || seen.has(site_id)).map(chatRecord),
    members: access.shared
      ? []
      : lists.members.map(({ awaits_access, ...member }) => ({
          ...member,
          ...(awaits_access && allSites.length > 0 && { awaits_access: true }),
        })),
    invites: access.shared ? [] : lists.invites,
    skills: lists.skills
      .filter(isVisible(access, [...seen], siteSkills))
      // What one says for other websites is theirs.
      .map((skill) => (access.shared ? { ...skill, description: '' } : skill)),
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

const team = (database: Database, workspace: string) =>
  database
    .selectFrom('current_members')
    .innerJoin('users', 'users.id', 'user_id')
    .select(['user_id', 'email', 'role'])
    .select((member) =>
      member
        .and([
          member('role', 'in', ['editor', 'reviewer']),
          member('all_sites', '=', false),
          member.not(
            member.exists(
              member
                .selectFrom('resource_grants as grant')
                .select('grant.id')
                .whereRef('grant.workspace_id', '=', 'current_members.workspace_id')
                .whereRef('grant.user_id', '=', 'current_members.user_id')
                .where('access', '!=', 'none'),
            ),
          ),
        ])
        .as('awaits_access'),
    )
    .where('workspace_id', '=', workspace)
    .orderBy('current_members.created_at');
