/*
 * Copies the ready-made skills of the bundle into workspaces and later brings those copies up to
 * date. Installing finds a skill by its key and answers the id of the workspace's copy, creating
 * one only if there is none. Updating compares the hash stored with a copy to one computed from
 * the bundle, and where they differ makes a new version along with the packages of the sites that
 * use the skill. Both ways take content, change note and release from the same helpers.
 */
import { sql } from 'kysely';
import { bundle } from '../../content/index.ts';
import { packageHash } from '../../shared/pinned-procedures.ts';
import { notFound } from '../http/refusal.ts';
import type { RepositoryStore } from '../repositories/index.ts';
import type { SkillContent } from './content.ts';
import { changeSkills } from './packages.ts';
import { skillOf } from './records.ts';
import { authorOf, createSkill, newVersion, type SkillAuthor } from './versions.ts';

type LibrarySkill = (typeof bundle.library)[number];

/** Gives the workspace its copy of a ready-made skill, which stays the only one. */
export async function installSkill(
  store: RepositoryStore,
  author: SkillAuthor,
  key: string,
): Promise<string> {
  const skill = bundle.library.find((one) => one.key === key);
  if (!skill) throw notFound('skill');
  // Asked twice, before creating and again after a failure, so each call has to run the query
  // anew.
  const copy = () =>
    store.database
      .selectFrom('skills')
      .select('id')
      .where('workspace_id', '=', author.workspaceId)
      .where('catalog_key', '=', key)
      .executeTakeFirst();
  const known = await copy();
  if (known) return known.id;
  const { kind, category } = skill;
  const details = { catalog_key: key, kind, category, changeNote: changeNoteOf(skill) };
  return createSkill(store, author, { ...details, ...releaseOf(skill) }, contentOf(skill)).catch(
    async (error) => {
      // Somebody else installed it in this moment.
      const other = await copy();
      // Every failure of createSkill ends up here, so without a copy to answer the error has to go
      // on.
      if (!other) throw error;
      return other.id;
    },
  );
}

/** Brings every copy of a ready-made skill to the text that the service carries now, with all websites that use it. */
export async function updateInstalledSkills(store: RepositoryStore): Promise<void> {
  for (const skill of bundle.library) {
    // A copy without a hash counts as different, too. With 1.9.0 in the bundle, a copy at 1.10.0
    // is left alone, while one at 1.9.0 with another hash is updated.
    const older = await store.database
      .selectFrom('skills')
      .select(['id', 'workspace_id'])
      .where('catalog_key', '=', skill.key)
      .where('package_hash', 'is distinct from', releaseOf(skill).package_hash)
      // The former version of the service may start once more while this one runs already.
      .where(sql<boolean>`${partsOf(sql.ref('package_version'))} <= ${partsOf(skill.version)}`)
      .execute();
    // The next start tries it again; the service has to run without it, too.
    for (const copy of older)
      await update(store, copy, skill).catch((error) =>
        console.error(`Updating the skill ${copy.id}:`, error),
      );
  }
}

/** Compared as numbers: 1.10.0 comes after 1.9.0. */
const partsOf = (version: unknown) =>
  sql`string_to_array(coalesce(${version}::text, '0'), '.')::int[]`;

async function update(
  store: RepositoryStore,
  { id, workspace_id: workspaceId }: { id: string; workspace_id: string },
  skill: LibrarySkill,
) {
  const following = await store.database
    .selectFrom('site_skills')
    .selectAll()
    .where('skill_id', '=', id)
    .execute();
  const change = newVersion({
    skill: await skillOf(store.database, workspaceId, id),
    content: contentOf(skill),
    changeNote: changeNoteOf(skill),
    userId: null,
    following,
  });
  const message = `Update the skill ${skill.name} to ${skill.version}`;
  await changeSkills(store, authorOf({ workspaceId, userId: null }, message), {
    packages: change.packages,
    async write(open) {
      await change.write(open);
      // The new hash takes this copy out of the query in updateInstalledSkills, so the next start
      // doesn't update it again.
      await open.updateTable('skills').set(releaseOf(skill)).where('id', '=', id).execute();
    },
  });
}

const changeNoteOf = ({ version }: LibrarySkill) => `Brightfen version ${version}`;

/**
 * Only the files and instructions go into the hash: a new description alone updates no copy.
 */
const releaseOf = (skill: LibrarySkill) => ({
  package_version: skill.version,
  package_hash: packageHash({ ...filesOf(skill), 'SKILL.md': skill.instructions }),
});

function filesOf({ path }: LibrarySkill): Record<string, string> {
  // Keeps the last slash: "skills/rye/SKILL.md" gives "skills/rye/", which doesn't match
  // "skills/rye-bread/a.md". The file "skills/rye/notes/a.md" becomes "notes/a.md".
  const folder = path.replace(/[^/]+$/, '');
  const files = bundle.files.filter((file) => file.path.startsWith(folder) && file.path !== path);
  return Object.fromEntries(files.map((file) => [file.path.slice(folder.length), file.text]));
}

const contentOf = (skill: LibrarySkill): SkillContent => ({
  name: skill.name,
  description: skill.description,
  instructions: skill.instructions,
  files: filesOf(skill),
  defaults: {},
  capabilities: [...skill.capabilities],
  suggested_cadence: null,
});
