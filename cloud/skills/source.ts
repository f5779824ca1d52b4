import type { ActionSource } from '../../shared/cloud/index.ts';
import { hashOf } from '../../shared/hash.ts';
import type { Database } from '../database/index.ts';
import { notFound, Refusal } from '../http/refusal.ts';
import { writerOfVersion } from './versions.ts';

interface Use {
  siteId: string;
  skillId: string;
  /** Of a schedule: the person whose computer does the work, who has approved what it runs. */
  approvedBy?: string;
}

/** The version of a skill that a website works with. */
const versionInUse = (
  database: Database,
  { siteId, skillId, isScheduled }: Pick<Use, 'siteId' | 'skillId'> & { isScheduled: boolean },
) =>
  database
    .selectFrom('skills')
    .leftJoin('site_skills', (join) =>
      join.onRef('site_skills.skill_id', '=', 'skills.id').on('site_skills.site_id', '=', siteId),
    )
    .leftJoin('skill_sources', (join) =>
      join.onRef('skill_sources.skill_id', '=', 'skills.id').on(({ lit }) => lit(isScheduled)),
    )
    .innerJoin('skill_versions', (join) =>
      join
        .onRef('skill_versions.skill_id', '=', 'skills.id')
        .on((version) =>
          version(
            'skill_versions.version',
            '=',
            version.fn.coalesce('synced_version', 'site_skills.skill_version', 'skills.version'),
          ),
        ),
    )
    .where('skills.id', '=', skillId);

/**
 * What a schedule would run now: the version, and what the website adds to it. Nobody is known to have written a version
 * that came from files, which agents and people at GitHub edit; those of a skill from the catalogue are ours.
 */
export async function scheduledSkill(database: Database, use: Omit<Use, 'approvedBy'>) {
  const skill = await versionInUse(database, { ...use, isScheduled: true })
    .select(['skill_versions.version', 'skill_versions.author_id', 'catalog_key'])
    .select(['parameters', 'extra_context', 'skill_version', 'words_of', writerOfVersion])
    .executeTakeFirst();
  if (!skill) return;
  const { version, author_id, catalog_key, parameters, extra_context } = skill;
  return {
    order: {
      id: use.skillId,
      version: `${version}`,
      parameters: parameters ?? {},
      extra_context: extra_context ?? '',
    },
    authorId: author_id,
    isOurs: catalog_key !== null,
    /** Whose words nobody has approved there. */
    unreadOf: unreadOf(skill),
  };
}

/**
 * A skill as an Action is made from it: with everything that it says now, so that a later version or setting changes
 * no work that has begun. A website that uses the skill has its own version and settings for it, and refuses the work
 * while it has disabled the skill. A schedule runs what was last synced with the skill's folder on GitHub, if it has one.
 */
export async function skillSource(database: Database, use: Use): Promise<ActionSource> {
  const { skillId, approvedBy } = use;
  const skill = await versionInUse(database, { ...use, isScheduled: approvedBy !== undefined })
    .select(['skill_versions.name', 'skill_versions.version', 'instructions', 'files', 'defaults'])
    .select(['enabled', 'parameters', 'extra_context'])
    .select(['skill_version', 'words_of', writerOfVersion])
    .executeTakeFirst();
  if (!skill) throw notFound('skill');
  if (skill.enabled === false)
    throw new Refusal(409, 'This run was left out: its skill was disabled for this website.');
  const { name, version, instructions, files, defaults, parameters, extra_context, writer } = skill;
  const words = unreadOf(skill);
  const wordsOf = words && (approvedBy ?? words);
  return {
    kind: 'skill',
    skill: {
      ...{ id: skillId, name, version, instructions, files, sha256: hashOf(instructions) },
      ...(writer && { writer }),
    },
    instance: {
      parameters: { ...defaults, ...parameters },
      extraContext: extra_context ?? '',
      ...(wordsOf && { wordsOf }),
    },
  };
}

/** A website has approved no text but that of the version which it has chosen. */
const unreadOf = (skill: {
  version: number;
  skill_version: number | null;
  words_of: string | null;
  writer: string | null;
}) => skill.words_of ?? (skill.version === skill.skill_version ? null : skill.writer);
