import type { SiteSkillSettings, SkillSchedule } from '../../shared/cloud/index.ts';
import { hashOf } from '../../shared/hash.ts';
import { withdrawRuns } from '../actions/index.ts';
import type { Database } from '../database/index.ts';
import { changedElsewhere, notFound, Refusal } from '../http/refusal.ts';
import type { RepositoryStore } from '../repositories/index.ts';
import { readParameters, type SkillContent } from './content.ts';
import { changeSkills, type SkillUse } from './packages.ts';
import { type CurrentSkill, skillForSite } from './records.ts';
import { setSkillSchedule, skillSchedulesOf } from './skill-schedules.ts';
import { authorOf, replaceUse } from './versions.ts';

interface WebsiteSkill {
  workspaceId: string;
  userId: string;
  siteId: string;
  skillId: string;
}

/** Saves how a website uses a skill, and answers the new revision. */
export async function configureSkill(
  store: RepositoryStore,
  place: WebsiteSkill,
  { revision, schedule, ...settings }: SiteSkillSettings,
): Promise<number> {
  const { skill, use } = await skillAndUse(store.database, place);
  const lastSave = hashOf(JSON.stringify({ schedule, ...settings }));
  if (use && use.revision === revision + 1 && use.last_save === lastSave) return use.revision;
  return save(
    store,
    place,
    { skill, use, revision },
    {
      enabled: settings.enabled,
      skill_version: skill.package_version ? skill.version : settings.version,
      parameters: readParameters(settings.parameters),
      extra_context: settings.extraContext,
      auto_accept: settings.autoAccept,
      last_save: lastSave,
    },
    schedule,
  );
}

/** Switches a skill on or off for a website, which begins to use it with that. */
export async function enableSkill(
  store: RepositoryStore,
  place: WebsiteSkill,
  { enabled, revision }: { enabled: boolean; revision: number },
): Promise<number> {
  const { skill, use } = await skillAndUse(store.database, place);
  const { workspaceId, siteId, skillId } = place;
  const known = (await skillSchedulesOf(store.database, workspaceId, skillId)).get(siteId);
  const schedule = known && {
    cadence: known.cadence as SkillSchedule['cadence'],
    timezone: known.timezone,
    ...(known.interval_hours && { hours: known.interval_hours }),
  };
  return save(store, place, { skill, use, revision }, { enabled, last_save: null }, schedule);
}

type Settings = Partial<Omit<SkillUse, 'site_id' | 'skill_id' | 'revision'>>;

async function save(
  store: RepositoryStore,
  place: WebsiteSkill,
  { skill, use, revision }: { skill: CurrentSkill; use: SkillUse | undefined; revision: number },
  settings: Settings,
  schedule: SkillSchedule | undefined,
): Promise<number> {
  const { siteId, skillId, workspaceId, userId } = place;
  if (revision !== (use?.revision ?? 0)) throw changedElsewhere('skill');
  if (!use && !skill.active && !skill.site_id)
    throw new Refusal(409, 'Add this skill to Active skills before a website uses it.');
  const next: SkillUse = {
    site_id: siteId,
    skill_id: skillId,
    enabled: true,
    skill_version: skill.version,
    parameters: {},
    extra_context: '',
    auto_accept: false,
    last_save: null,
    ...use,
    ...settings,
    revision: revision + 1,
  };
  const content = await contentOf(store.database, skillId, next.skill_version);
  const message = `${next.enabled ? 'Use' : 'Pause'} the skill ${content.name}`;
  await changeSkills(store, authorOf(place, message), {
    packages: [{ skillId, version: next.skill_version, content, use: next }],
    async write(open) {
      if (use) await replaceUse(open, next);
      else await insertUse(open, next);
      const { enabled } = next;
      if (schedule)
        await setSkillSchedule(open, { workspaceId, siteId, skillId, userId, enabled, schedule });
      if (!enabled) await withdrawRuns(open, place);
    },
  });
  return next.revision;
}

async function insertUse(open: Database, use: SkillUse) {
  const saved = await open
    .insertInto('site_skills')
    .values({ ...use, parameters: JSON.stringify(use.parameters) })
    .onConflict((conflict) => conflict.doNothing())
    .returning('revision')
    .executeTakeFirst();
  if (!saved) throw changedElsewhere('skill');
}

async function skillAndUse(database: Database, place: WebsiteSkill) {
  const skill = await skillForSite(database, place.workspaceId, place);
  return { skill, use: await siteSkill(database, place) };
}

export const siteSkill = (
  database: Database,
  { siteId, skillId }: { siteId: string; skillId: string },
): Promise<SkillUse | undefined> =>
  database
    .selectFrom('site_skills')
    .selectAll()
    .where('site_id', '=', siteId)
    .where('skill_id', '=', skillId)
    .executeTakeFirst();

/** What a version says. */
export async function contentOf(
  database: Database,
  skillId: string,
  version: number,
): Promise<SkillContent> {
  const content = await database
    .selectFrom('skill_versions')
    .select(['name', 'description', 'instructions', 'files', 'defaults', 'capabilities'])
    .select('suggested_cadence')
    .where('skill_id', '=', skillId)
    .where('version', '=', version)
    .executeTakeFirst();
  if (!content) throw notFound('version of the skill');
  return content;
}
