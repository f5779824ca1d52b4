import { sql } from 'kysely';
import type { SkillPageView } from '../../shared/cloud/index.ts';
import { IS_LOOK_UNDER_WAY, runsLive } from '../actions/index.ts';
import type { Database } from '../database/index.ts';
import { notFound } from '../http/refusal.ts';
import type { Sendable } from '../http/route.ts';
import { type Access, atLeast } from '../rights/index.ts';
import { sourceOf } from './github-source.ts';
import { skillRecord, visibleSkills } from './records.ts';
import { skillSchedulesOf } from './skill-schedules.ts';

/** One skill with its versions, what it did lately, and every website's settings for it, or one website's. */
export async function skillPage(
  database: Database,
  access: Access,
  { skillId, siteId }: { skillId: string; siteId?: string },
): Promise<Sendable<SkillPageView>> {
  const sites = await sitesOf(database, access);
  const seen = sites.map(({ id }) => id);
  const { skills, uses } = await visibleSkills(database, access, siteId ? [siteId] : seen);
  const skill = skills.find(({ id }) => id === skillId);
  if (!skill) throw notFound('skill');
  const schedules = await skillSchedulesOf(database, access.workspaceId, skillId);
  const synced = (await sourceOf(database, skillId))?.synced_version;
  const underWay = await runsUnderWay(database, skillId);
  const only = siteId ?? skill.site_id;
  const own = sites.find(({ id }) => id === only);
  const releases = await database
    .selectFrom('skill_versions')
    .selectAll()
    .where('skill_id', '=', skillId)
    .$if(access.shared && !skill.site_id, (all) => all.where('version', '=', skill.version))
    .orderBy('version', 'desc')
    .execute();
  return {
    skill: skillRecord(skill),
    releases: releases.map(({ version, created_at, suggested_cadence, ...content }) => ({
      version,
      created_at,
      snapshot: {
        version,
        instructions: content.instructions,
        files: content.files,
        defaults: content.defaults,
        capabilities: content.capabilities,
        change_note: content.change_note,
        ...(suggested_cadence && { suggested_cadence }),
      },
    })),
    sites: sites.flatMap((website) => {
      const { id, name, status, execute, delivery } = website;
      const use = uses.find((one) => one.site_id === id && one.skill_id === skillId);
      if ((only && id !== only) || (!use && status === 'disabled')) return [];
      const site = {
        id,
        name,
        runs_live: runsLive({ execute, delivery }),
        under_way: underWay.has(id),
        only_seen: !atLeast(access.toSite(website), 'operate'),
        ...(synced && { synced_version: synced }),
      };
      if (!use) return [{ ...site, revision: 0 }];
      const { site_id: _site, skill_id: _skill, last_save: _save, ...settings } = use;
      return [{ ...site, ...settings, ...schedules.get(id) }];
    }),
    recentTasks: await recentTasks(database, skillId, siteId ? [siteId] : seen),
    canManage: access.edits && (!own || atLeast(access.toSite(own), 'operate')),
  };
}

/** The websites at which it looks at this moment, or is about to. */
async function runsUnderWay(database: Database, skillId: string): Promise<ReadonlySet<string>> {
  const runs = await database
    .selectFrom('tasks')
    .select('site_id')
    .where(sql`source -> 'skill' ->> 'id'`, '=', skillId)
    .where(IS_LOOK_UNDER_WAY)
    .execute();
  return new Set(runs.map(({ site_id }) => site_id));
}

const MOST_RECENT = 20;

/** Its runs, and the Actions that they proposed. */
const recentTasks = (database: Database, skillId: string, siteIds: readonly string[]) =>
  siteIds.length
    ? database
        .selectFrom('tasks')
        .select(['id', 'title', 'status', 'created_at', 'error'])
        .where(sql`source -> 'skill' ->> 'id'`, '=', skillId)
        .where('site_id', 'in', siteIds)
        .orderBy('created_at', 'desc')
        .limit(MOST_RECENT)
        .execute()
    : Promise.resolve([]);

async function sitesOf(database: Database, access: Access) {
  const sites = await database
    .selectFrom('websites')
    .leftJoin('workflow_settings', 'site_id', 'websites.id')
    .select(['id', 'name', 'hosting_id', 'status', 'execute', 'delivery'])
    .where('workspace_id', '=', access.workspaceId)
    .orderBy('created_at')
    .execute();
  return sites.filter((site) => atLeast(access.toSite(site), 'view'));
}
