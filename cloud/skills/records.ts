import { sql } from 'kysely';
import type { SkillInspection, SkillPageView, WorkflowSkill } from '../../shared/cloud/index.ts';
import type { Database, Row } from '../database/index.ts';
import { notFound, Refusal } from '../http/refusal.ts';
import type { Sendable } from '../http/route.ts';
import { type Access, atLeast } from '../rights/index.ts';
import { skillSchedulesOf } from '../schedules/index.ts';
import { checkContent, type SkillContent } from './content.ts';
import type { SkillUse } from './packages.ts';

/** The skills of a workspace in their current versions, the oldest first. */
const skillRows = (database: Database, workspaceId: string) =>
  database
    .selectFrom('skills')
    .innerJoin('skill_versions', (join) =>
      join
        .onRef('skill_versions.skill_id', '=', 'skills.id')
        .onRef('skill_versions.version', '=', 'skills.version'),
    )
    .select(['skills.id', 'name', 'skills.version', 'active', 'kind', 'site_id', 'description'])
    .where('workspace_id', '=', workspaceId)
    .orderBy('skills.created_at')
    .orderBy('skills.id');

/** With everything that they say. */
export const currentSkills = (database: Database, workspaceId: string) =>
  skillRows(database, workspaceId)
    .select(['category', 'catalog_key', 'package_version', 'skills.author_id'])
    .select(['instructions', 'files', 'defaults', 'capabilities', 'suggested_cadence']);

export type CurrentSkill = SkillContent &
  Pick<
    Row<'skills'>,
    | 'id'
    | 'version'
    | 'active'
    | 'kind'
    | 'category'
    | 'site_id'
    | 'catalog_key'
    | 'package_version'
    | 'author_id'
  >;

export async function skillOf(
  database: Database,
  workspaceId: string,
  skillId: string,
): Promise<CurrentSkill> {
  const skill = await currentSkills(database, workspaceId)
    .where('skills.id', '=', skillId)
    .executeTakeFirst();
  if (!skill) throw notFound('skill');
  return skill;
}

/** The skill, where that website may use it: the workspace's, or its own. */
export async function skillForSite(
  database: Database,
  workspaceId: string,
  { siteId, skillId }: { siteId: string; skillId: string },
): Promise<CurrentSkill> {
  const skill = await skillOf(database, workspaceId, skillId);
  if (skill.site_id && skill.site_id !== siteId) throw notFound('skill');
  return skill;
}

export function skillRecord(skill: CurrentSkill): WorkflowSkill {
  const { kind: _kind, category: _category, suggested_cadence, ...record } = skill;
  return { ...record, ...(suggested_cadence && { suggested_cadence }) };
}

export const siteSkills = (database: Database, siteIds: readonly string[]) =>
  siteIds.length
    ? database.selectFrom('site_skills').selectAll().where('site_id', 'in', siteIds).execute()
    : Promise.resolve([]);

/** The skills that the person sees by these websites, and how they use them. */
export async function visibleSkills(
  database: Database,
  access: Access,
  siteIds: readonly string[],
): Promise<{ skills: CurrentSkill[]; uses: SkillUse[] }> {
  const uses = await siteSkills(database, siteIds);
  const skills = await currentSkills(database, access.workspaceId).execute();
  return { skills: skills.filter(isVisible(access, siteIds, uses)), uses };
}

/** The same without their texts: it is read several times a minute. */
export async function visibleSkillNames(
  database: Database,
  access: Access,
  siteIds: readonly string[],
) {
  const uses = await siteSkills(database, siteIds);
  const skills = await skillRows(database, access.workspaceId).execute();
  return { skills: skills.filter(isVisible(access, siteIds, uses)), uses };
}

/** A person to whom only websites are shared sees those skills that these use. */
function isVisible(access: Access, siteIds: readonly string[], uses: readonly SkillUse[]) {
  const used = new Set(uses.map(({ skill_id }) => skill_id));
  return ({ id, site_id }: { id: string; site_id: string | null }) =>
    site_id ? siteIds.includes(site_id) : !access.shared || used.has(id);
}

/** The websites that the person sees. */
export async function sitesOf(database: Database, access: Access) {
  const sites = await database
    .selectFrom('websites')
    .select(['id', 'name', 'hosting_id', 'status'])
    .where('workspace_id', '=', access.workspaceId)
    .orderBy('created_at')
    .execute();
  return sites.filter((site) => atLeast(access.toSite(site), 'view'));
}

/** What the skills of a workspace or of one website look like at a glance. */
export async function inspectSkills(
  database: Database,
  access: Access,
  siteId: string | null,
): Promise<SkillInspection> {
  const { skills, uses } = await visibleSkills(database, access, siteId ? [siteId] : []);
  const site = siteId && (await sitesOf(database, access)).find(({ id }) => id === siteId);
  const canManage = access.edits && (!site || atLeast(access.toSite(site), 'operate'));
  return {
    orgId: access.workspaceId,
    siteId,
    skills: skills.map(({ category, ...skill }) => ({
      id: skill.id,
      name: skill.name,
      instructions: skill.instructions,
      version: skill.version,
      site_id: skill.site_id,
      ...(category && { category }),
      contentValid: isValid(skill),
    })),
    bindings: uses.map(({ site_id, skill_id, enabled, skill_version, revision }) => ({
      site_id,
      skill_id,
      enabled,
      skill_version,
      revision,
    })),
    canManage,
    canBrowseLibrary: !access.shared,
    ...(siteId && !canManage && { manageReason: MANAGED_BY }),
  };
}

const MANAGED_BY = 'Ask a workspace owner, admin or editor to change the skills of this website.';

function isValid(content: SkillContent) {
  try {
    checkContent(content);
    return true;
  } catch (error) {
    if (error instanceof Refusal) return false;
    throw error;
  }
}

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
  const schedules = await skillSchedulesOf(database, skillId);
  const only = siteId ?? skill.site_id;
  const releases = await database
    .selectFrom('skill_versions')
    .selectAll()
    .where('skill_id', '=', skillId)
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
    sites: sites.flatMap(({ id, name, status }) => {
      const use = uses.find((one) => one.site_id === id && one.skill_id === skillId);
      if ((only && id !== only) || (!use && status === 'disabled')) return [];
      if (!use) return [{ id, name, revision: 0 }];
      const { site_id: _site, skill_id: _skill, last_save: _save, ...settings } = use;
      return [{ id, name, ...settings, ...schedules.get(id) }];
    }),
    recentTasks: await recentTasks(database, skillId, siteId ? [siteId] : seen),
    canManage: access.edits && sites.some((site) => atLeast(access.toSite(site), 'operate')),
  };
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
