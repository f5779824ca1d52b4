/*
 * Gathers what saving leaves out of the `context` and `skills` copies, lists it in
 * `context-recovery.md` for the agent, and words it for the person. The notice is also the memory
 * between calls: a file counts as new when its exact line was not in the former list. Rewording a
 * reason therefore reports the files concerned once more, and changing the introduction makes the
 * old list unrecognizable.
 */
import { readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { safeContextPath } from '../../../shared/cloud/index.ts';
import { firstOf } from '../../../shared/excerpt.ts';
import { atomicFile, standingAt } from '../../base/files/index.ts';
import { type LeftFile, unsavedIn } from './index.ts';

const MOST_NAMED = 20;
const INTRODUCTION = `# Files that stay on this computer

Rename or convert these where the user needs them in Trellane too:

`;
const REASONS: Record<LeftFile['reason'], string> = {
  link: 'a link, which could lead anywhere',
  name: 'its name has letters or signs that a repository does not take',
  length: 'its name is too long',
  size: 'larger than 8 MB',
  closed: 'this account may not read it',
  text: 'not a text in UTF-8',
  full: 'a repository holds at most 10,000 files',
  taken: 'another file or folder has this name, perhaps in other letters',
  deleted: 'deleted here, which Trellane does not take over: it comes back',
};

const describe = ({ path, reason }: LeftFile) => `${path}: ${REASONS[reason]}`;

/**
 * Tells the agent which of its files can't be saved, and why. Answers what it has not been told before, so that the
 * person hears of each once.
 */
export async function nameLeftFiles(folder: string): Promise<LeftFile[]> {
  const all: LeftFile[] = [];
  for (const name of ['context', 'skills']) {
    const copy = join(folder, '.trellane', name);
    if (!(await standingAt(copy))?.isDirectory()) continue;
    const { left, moved } = await unsavedIn(copy);
    // Only a document can be moved.
    for (const { path, from } of moved)
      if (name === 'skills' || !safeContextPath(path)) left.push({ path: from, reason: 'deleted' });
    for (const file of left) all.push({ ...file, path: `${name}/${file.path}` });
  }
  const notice = join(folder, 'context-recovery.md');
  const known = (await standingAt(notice))?.isFile() ? await readFile(notice, 'utf8') : '';
  // Splits the notice at the introduction: what stands before it is kept, and what follows it
  // starts with the former list, which ends at the first blank line.
  const [before = '', former] = known.split(INTRODUCTION);
  // What has been added behind the list belongs to others.
  const [list = '', ...after] = (former ?? '').split('\n\n');
  const named = all.map((file) => `- .trellane/${describe(file)}`);
  const own = named.length ? INTRODUCTION + named.join('\n') : '';
  // Text from others moves ahead of the new list, wherever it stood. With nothing left to list, it
  // alone remains, and a notice without such text is removed.
  const text = [before, ...after, own].map((part) => part.trim()).filter(Boolean);
  if (text.length) await atomicFile(notice, `${text.join('\n\n')}\n`);
  else if (known) await rm(notice);
  // Whole lines are compared, so a file whose reason has changed from `size` to `text` is answered
  // again, while an unchanged one is not.
  const told = new Set(list.split('\n'));
  return all.filter((_, index) => !told.has(named[index] ?? ''));
}

/** The same for the person, in one or two sentences. */
export function leftFilesMessages(files: readonly LeftFile[]): string[] {
  // Deleted files get a sentence of their own that already gives the reason, so only their paths
  // are listed.
  const deleted = files.filter(({ reason }) => reason === 'deleted');
  const others = files.filter((file) => !deleted.includes(file));
  return [
    ...(others.length
      ? [
          `Some files stay on this computer, because Trellane can’t save them. ${listed(others.map(describe))}.`,
        ]
      : []),
    ...(deleted.length
      ? [
          `Files deleted here come back, because Trellane does not delete them: ${listed(deleted.map(({ path }) => path))}.`,
        ]
      : []),
  ];
}

const listed = (lines: readonly string[]) => firstOf(lines, MOST_NAMED).join('; ');
