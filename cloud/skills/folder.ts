import { posix } from 'node:path';
import { z } from 'zod';
import { readableText } from '../../shared/cloud/index.ts';
import { isOrdinary, type Repository, type StoredFile } from '../github/index.ts';
import { Refusal } from '../http/refusal.ts';
import { checkContent, type SkillContent } from './content.ts';
import { readHead, withHead } from './head.ts';

// A skill as a folder of a GitHub repository: "SKILL.md" begins with a head that names the folder and describes the
// skill, and texts lie beside it.

const MOST_INSTRUCTIONS = 20_000;
const MOST_BYTES = 500_000;
/** Some editors on Windows begin a text with it. */
const BYTE_ORDER_MARK = /^\uFEFF/;

const folderHead = z.object({
  name: z.string(),
  description: z.string().trim().min(1),
});

type FolderFiles = Record<string, string>;

const refuse = (sentence: string): never => {
  throw new Refusal(400, sentence);
};

/** The files that a version of a skill has in its folder. */
export function folderFiles(content: SkillContent, path: string): FolderFiles {
  const name = posix.basename(path);
  const files = {
    ...content.files,
    'SKILL.md': described(content, name),
  };
  checkFolder(files, name);
  return files;
}

/** The instructions as they are, when their head says what a folder's has to; else with that added. */
function described({ instructions, description, name }: SkillContent, folder: string): string {
  const { said } = readHead(instructions);
  if (!said) refuse(BAD_YAML);
  const known = folderHead.shape.description.safeParse(said?.description).data;
  return withHead(instructions, { name: folder, description: description.trim() || known || name });
}

const BAD_YAML = 'The lines between the two “---” at the start of SKILL.md are not valid YAML.';

/** Whether both folders say the same, however their lines end. */
export const sameFiles = (one: FolderFiles, other: FolderFiles) =>
  Object.keys(one).length === Object.keys(other).length &&
  Object.entries(one).every(([path, text]) => linesOf(other[path]) === linesOf(text));

/** Looked for from each of many empty lines, the end of a text would take minutes to find. */
const linesOf = (text: string | undefined) =>
  text?.replaceAll('\r\n', '\n').replace(/(?<!\n)\n+$/, '');

/** What a skill's folder says, read and checked as a whole. */
export async function readFolder(
  repository: Repository,
  path: string,
  entries: readonly StoredFile[],
): Promise<Pick<SkillContent, 'description' | 'instructions' | 'files'>> {
  const inside = (entry: StoredFile) => entry.path.slice(path.length + 1);
  const other = entries.find((entry) => !isOrdinary(entry));
  if (other)
    refuse(`${inside(other)} is a link or another repository. A skill’s folder holds texts only.`);
  if (entries.reduce((bytes, { size }) => bytes + size, 0) > MOST_BYTES)
    refuse('The texts of a skill are at most 500 KB together.');
  const contents = await repository.contentsOf(entries);
  const files = Object.fromEntries(
    entries.map((entry, index) => {
      const text = readableText(contents[index] ?? Buffer.alloc(0))?.replace(BYTE_ORDER_MARK, '');
      return [
        inside(entry),
        text ?? refuse(`${inside(entry)} is not a text. A skill’s folder holds texts only.`),
      ];
    }),
  );
  const description = checkFolder(files, posix.basename(path));
  const { 'SKILL.md': instructions = '', ...others } = files;
  return { description, instructions, files: others };
}

/** Answers the description. */
function checkFolder(files: FolderFiles, folder: string): string {
  const { 'SKILL.md': instructions } = files;
  if (instructions === undefined) return refuse('The skill’s folder holds no SKILL.md.');
  if (instructions.length > MOST_INSTRUCTIONS)
    refuse('SKILL.md is at most 20,000 characters long in a GitHub folder.');
  const { isThere, said } = readHead(instructions);
  if (!isThere)
    return refuse('SKILL.md has to begin with the skill’s name and description between two “---”.');
  if (!said) refuse(BAD_YAML);
  const { data } = folderHead.safeParse(said);
  if (!data) return refuse('SKILL.md needs a name and a description between its first two “---”.');
  if (data.name !== folder) refuse(`The name in SKILL.md has to be that of its folder, ${folder}.`);
  checkContent({
    name: data.name,
    description: data.description,
    instructions,
    files,
    defaults: {},
    capabilities: [],
    suggested_cadence: null,
  });
  return data.description;
}
