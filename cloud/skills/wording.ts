import { isDeepStrictEqual } from 'node:util';
import type { Database } from '../database/index.ts';
import { Refusal } from '../http/refusal.ts';
import { speaksToAll, steering, type WorkOfPerson, wordsOfSaved } from '../rights/index.ts';
import type { SkillUse } from './packages.ts';
import type { CurrentSkill } from './records.ts';
import { writerOfVersion } from './versions.ts';

interface Saving {
  workspaceId: string;
  siteId: string;
  userId: string;
  byAgent?: boolean | undefined;
}

/**
 * Whose words a website's skill works by from now on: its text, in the chosen version, and what the website tells it.
 * Nobody's where colleagues' computers may follow them as they are.
 */
export async function wordsOfSkill(
  database: Database,
  place: Saving,
  use: SkillUse | undefined,
  next: Pick<SkillUse, 'skill_id' | 'skill_version' | 'parameters' | 'extra_context'>,
): Promise<string | null> {
  const writer = await textOfOthers(database, place, next);
  const isForeign = writer !== null;
  const isTold = next.extra_context.trim() !== '' || Object.keys(next.parameters).length > 0;
  if (!isTold && !isForeign) return null;
  const isSame =
    use?.extra_context === next.extra_context &&
    isDeepStrictEqual(use.parameters, next.parameters) &&
    (!isForeign || use.skill_version === next.skill_version);
  const former = use?.words_of ?? null;
  const saved = await wordsOfSaved(database, place, { ...place, former, isSame });
  if (saved || !place.byAgent) return saved;
  // Beside words of its own somebody's AI has chosen or left there what they have yet to read.
  if (isForeign && use?.skill_version !== next.skill_version) return writer;
  const isLeft =
    use?.extra_context === next.extra_context ||
    Object.entries(next.parameters).some(([name, value]) => value === use?.parameters[name]);
  return isForeign || isLeft ? former : null;
}

/** Whose text a version is, where colleagues' computers may not follow it unread. */
export async function textOfOthers(
  database: Database,
  place: Pick<Saving, 'workspaceId' | 'siteId'>,
  version: Pick<SkillUse, 'skill_id' | 'skill_version'>,
): Promise<string | null> {
  const userId = await writerOf(database, version);
  return userId && wordsOfSaved(database, place, { userId, former: null, isSame: false });
}

/** Whether a skill's newest text is of somebody else whom colleagues' agents follow only once that was read. */
export async function isUnreadBy(
  database: Database,
  { id: skill_id, version: skill_version, site_id: siteId }: CurrentSkill,
  { workspaceId, userId }: Pick<Saving, 'workspaceId' | 'userId'>,
): Promise<boolean> {
  const version = { skill_id, skill_version };
  const writer = siteId
    ? await textOfOthers(database, { workspaceId, siteId }, version)
    : await writerOf(database, version);
  if (!writer || writer === userId) return false;
  return siteId !== null || !(await speaksToAll(database, workspaceId, writer));
}

type Words = string | null | undefined;

/** Whether the person's computer may follow what a skill is told, by its writer or since somebody has approved it. */
export const isFollowed = async (database: Database, work: WorkOfPerson, wordsOf: Words) =>
  !wordsOf || (await steering(database, work, [wordsOf])).size > 0;

/** Refuses to follow what somebody else tells the skill before the person has read and saved it. */
export async function demandRead(database: Database, work: WorkOfPerson, wordsOf: Words) {
  if (await isFollowed(database, work, wordsOf)) return;
  throw new Refusal(
    409,
    'Somebody who may not open this website’s hosting has written this skill or its settings here. Read and save them first, then run it.',
  );
}

/** In place of one person, where nobody has read all of what several have written. */
const SEVERAL = '00000000-0000-0000-0000-000000000000';

/** What a website tells a skill, together with a text that somebody has saved for it as files. That approves nothing. */
export const editedBy = async (
  database: Database,
  { workspaceId, userId }: Pick<Saving, 'workspaceId' | 'userId'>,
  use: SkillUse,
): Promise<SkillUse> => {
  const place = { workspaceId, siteId: use.site_id };
  const words = await wordsOfSaved(database, place, { userId, former: null, isSame: false });
  const former = use.words_of ?? words;
  return { ...use, words_of: words && words !== former ? SEVERAL : former };
};

/** The website goes over to a version that nobody has read there. */
export async function movedTo(
  database: Database,
  workspaceId: string,
  use: SkillUse,
  skill_version: number,
): Promise<SkillUse> {
  const moved = { ...use, skill_version };
  const userId = await writerOf(database, moved);
  return userId ? editedBy(database, { workspaceId, userId }, moved) : moved;
}

/** Of a version; nobody where we have written it. */
async function writerOf(
  database: Database,
  { skill_id, skill_version }: Pick<SkillUse, 'skill_id' | 'skill_version'>,
) {
  const version = await database
    .selectFrom('skill_versions')
    .innerJoin('skills', 'skills.id', 'skill_id')
    .select(writerOfVersion)
    .where('skill_id', '=', skill_id)
    .where('skill_versions.version', '=', skill_version)
    .executeTakeFirst();
  return version?.writer ?? null;
}
