import { randomUUID } from 'node:crypto';
import { isDeepStrictEqual } from 'node:util';
import type { Database, Row } from '../database/index.ts';
import { changedElsewhere } from '../http/refusal.ts';
import { type RepositoryStore, SERVICE } from '../repositories/index.ts';
import { checkContent, type SkillContent } from './content.ts';
import { withOneDescription } from './head.ts';
import { changeSkills, type SkillPackage, type SkillUse } from './packages.ts';
import type { CurrentSkill } from './records.ts';

type Details = Partial<
  Pick<Row<'skills'>, 'id' | 'site_id' | 'kind' | 'category' | 'catalog_key' | 'active'> &
    Pick<Row<'skills'>, 'package_version' | 'package_hash'>
>;

export interface SkillAuthor {
  workspaceId: string;
  /** Null for what the service does by itself. */
  userId: string | null;
}

/** Makes a skill with its first version, and answers its id. */
export async function createSkill(
  store: RepositoryStore,
  { workspaceId, userId }: SkillAuthor,
  { changeNote, id = randomUUID(), ...details }: Details & { changeNote: string },
  content: SkillContent,
): Promise<string> {
  checkContent(content);
  const message = `Add the skill ${content.name}`;
  await changeSkills(store, authorOf({ workspaceId, userId }, message), {
    packages: details.site_id ? [] : [{ skillId: id, version: 1, content }],
    async write(open) {
      await open
        .insertInto('skills')
        .values({ id, workspace_id: workspaceId, author_id: userId, ...details })
        .execute();
      await insertVersion(open, { skillId: id, version: 1, content, changeNote, userId });
    },
  });
  return id;
}

/** Gives a skill its next version. Websites keep the one that they use. */
export async function publishSkill(
  store: RepositoryStore,
  author: SkillAuthor,
  version: Omit<NewVersion, 'userId'>,
): Promise<void> {
  const content = withOneDescription(version.skill, version.content);
  const change = newVersion({ ...version, content, userId: author.userId });
  const message = `${version.content.name}: ${version.changeNote}`;
  await changeSkills(store, authorOf(author, message), change);
}

/** Whether the newest version says just this already. */
export const isPublished = (skill: CurrentSkill, content: SkillContent) =>
  Object.entries(withOneDescription(skill, content)).every(([name, value]) =>
    isDeepStrictEqual(skill[name as keyof SkillContent], value),
  );

export interface NewVersion {
  skill: CurrentSkill;
  content: SkillContent;
  changeNote: string;
  /** Who has written it by hand. */
  userId: string | null;
  /** Settings of websites that follow to this version, as they stand before. */
  following?: readonly SkillUse[];
}

/** What a new version changes: records, and packages wherever it is read. */
export function newVersion({ skill, content, changeNote, userId, following = [] }: NewVersion) {
  checkContent(content);
  const version = skill.version + 1;
  const uses = following.map((use) => ({
    ...use,
    skill_version: version,
    revision: use.revision + 1,
    last_save: null,
  }));
  const own: SkillPackage = { skillId: skill.id, version, content };
  return {
    packages: [...(skill.site_id ? [] : [own]), ...uses.map((use) => ({ ...own, use }))],
    async write(open: Database) {
      const moved = await open
        .updateTable('skills')
        .set({ version })
        .where('id', '=', skill.id)
        .where('version', '=', skill.version)
        .returning('id')
        .executeTakeFirst();
      if (!moved) throw changedElsewhere('skill');
      await insertVersion(open, { skillId: skill.id, version, content, changeNote, userId });
      for (const use of uses) await replaceUse(open, use);
    },
  };
}

/** The settings of a website take the place of those with the revision before. */
export async function replaceUse(open: Database, use: SkillUse) {
  const { site_id, skill_id, parameters, ...settings } = use;
  const saved = await open
    .updateTable('site_skills')
    .set({ ...settings, parameters: JSON.stringify(parameters) })
    .where('site_id', '=', site_id)
    .where('skill_id', '=', skill_id)
    .where('revision', '=', use.revision - 1)
    .returning('revision')
    .executeTakeFirst();
  if (!saved) throw changedElsewhere('skill');
}

export const authorOf = ({ workspaceId, userId }: SkillAuthor, message: string) => ({
  workspaceId,
  actorId: userId ?? SERVICE,
  message,
});

interface VersionRow {
  skillId: string;
  version: number;
  content: SkillContent;
  changeNote: string;
  userId: string | null;
}

const insertVersion = (open: Database, row: VersionRow) => {
  const { skillId, version, content, changeNote, userId } = row;
  const { name, description, instructions, suggested_cadence } = content;
  return open
    .insertInto('skill_versions')
    .values({
      skill_id: skillId,
      version,
      name,
      description,
      instructions,
      suggested_cadence,
      files: JSON.stringify(content.files),
      defaults: JSON.stringify(content.defaults),
      capabilities: JSON.stringify(content.capabilities),
      change_note: changeNote,
      author_id: userId,
    })
    .execute();
};
