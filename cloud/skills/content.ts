/*
 * Sets what a skill may contain and turns loosely typed input into files and parameters. Whatever
 * breaks a rule ends in a Refusal with status 400 and a sentence that says why. The readers check
 * only the shape of their input; limits and paths are left to checkContent.
 */
import { z } from 'zod';
import type { SkillParameters } from '../../shared/cloud/index.ts';
import { safeName } from '../../shared/git/index.ts';
import { pinnedFiles } from '../../shared/pinned-procedures.ts';
import type { Row } from '../database/index.ts';
import { Refusal } from '../http/refusal.ts';

/** What one version of a skill says. */
export type SkillContent = Pick<
  Row<'skill_versions'>,
  'name' | 'description' | 'instructions' | 'files' | 'defaults' | 'capabilities'
> & { suggested_cadence: Row<'skill_versions'>['suggested_cadence'] };

const MOST_FILES = 50;
const MOST_BYTES = 500_000;
/** The service writes them for every package itself. */
const OWN_FILES = ['skill.json', 'instance.json'];

const filesByPath = z.record(z.string(), z.string());
const parameters = z.record(z.string(), z.union([z.string(), z.number(), z.boolean()]));

/** Refuses what a repository can't hold or a computer would refuse to lay out. */
export function checkContent({ name, instructions, files }: SkillContent): void {
  // Throws, so the first broken rule ends the check and later steps can rely on the earlier ones.
  const refuse = (sentence: string) => {
    throw new Refusal(400, sentence);
  };
  if (!name.trim()) refuse('A skill needs a name.');
  if (!instructions.trim()) refuse('A skill needs instructions.');
  // The instructions are counted on their own, as callers may pass files with or without
  // "SKILL.md". That leaves room for 49 others.
  const paths = Object.keys(files).filter((path) => path !== 'SKILL.md');
  if (paths.length + 1 > MOST_FILES) refuse(`A skill holds at most ${MOST_FILES} files.`);
  const texts = [instructions, ...paths.map((path) => files[path] ?? '')];
  // Counts bytes in UTF-8, not characters: an "é" takes two.
  if (texts.reduce((bytes, text) => bytes + Buffer.byteLength(text), 0) > MOST_BYTES)
    refuse('The texts of a skill are at most 500 KB together.');
  for (const path of paths) {
    // Compared in lower case, so "Skill.JSON" is refused as well.
    if (OWN_FILES.includes(path.toLowerCase()))
      refuse(`Trellane writes the file ${path} itself. Leave it out of the skill.`);
    if (!path.split('/').every(safeName))
      refuse(`The file path ${JSON.stringify(path)} can’t be used in a skill.`);
  }
  try {
    // Called only for the errors it throws; their message becomes the refusal.
    pinnedFiles({ kind: 'skill', skill: { id: '', name, version: 1, instructions, files } });
  } catch (error) {
    refuse((error as Error).message);
  }
}

/** Additional files as people write them; their "SKILL.md" is the instructions. */
export function readFiles(value: unknown): Record<string, string> {
  const { data, success } = filesByPath.safeParse(value);
  if (!success) throw new Refusal(400, 'Additional files are a JSON object of paths and texts.');
  // Dropped here, so that the files can't carry a second text for the instructions.
  const { 'SKILL.md': _, ...files } = data;
  return files;
}

/**
 * Lists, nested objects and null are refused as values.
 */
export function readParameters(value: unknown): SkillParameters {
  const { data, success } = parameters.safeParse(value);
  if (!success)
    throw new Refusal(
      400,
      'Parameters are a JSON object of names with a text, number, true or false.',
    );
  return data;
}
