import type { SkillInspection } from '../../shared/cloud/index.ts';
import type { Database } from '../database/index.ts';
import { Refusal } from '../http/refusal.ts';
import { type Access, atLeast, visibleSite } from '../rights/index.ts';
import { checkContent, type SkillContent } from './content.ts';
import { visibleSkills } from './records.ts';

/** What the skills of a workspace or of one website look like at a glance. */
export async function inspectSkills(
  database: Database,
  access: Access,
  siteId: string | null,
): Promise<SkillInspection> {
  const { skills, uses } = await visibleSkills(database, access, siteId ? [siteId] : []);
  const site = siteId && (await visibleSite(database, access, siteId));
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
