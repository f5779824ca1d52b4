import { readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { atomicFile, standingAt } from '../../base/files/index.ts';
import { type LeftFile, leftFiles } from './index.ts';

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
};

export const describeLeftFile = ({ path, reason }: LeftFile) => `${path}: ${REASONS[reason]}`;

/**
 * Tells the agent which of its files can't be saved, and why. Answers what it has not been told before, so that the
 * person hears of each once.
 */
export async function nameLeftFiles(folder: string): Promise<string[]> {
  const lines: string[] = [];
  for (const name of ['context', 'skills']) {
    const copy = join(folder, '.trellane', name);
    if (!(await standingAt(copy))?.isDirectory()) continue;
    for (const file of await leftFiles(copy)) lines.push(`${name}/${describeLeftFile(file)}`);
  }
  const notice = join(folder, 'context-recovery.md');
  const known = (await standingAt(notice))?.isFile() ? await readFile(notice, 'utf8') : '';
  const [before = '', former] = known.split(INTRODUCTION);
  // What has been added behind the list belongs to others.
  const [list = '', ...after] = (former ?? '').split('\n\n');
  const named = lines.map((line) => `- .trellane/${line}`);
  const own = named.length ? INTRODUCTION + named.join('\n') : '';
  const text = [before, ...after, own].map((part) => part.trim()).filter(Boolean);
  if (text.length) await atomicFile(notice, `${text.join('\n\n')}\n`);
  else if (known) await rm(notice);
  const told = new Set(list.split('\n'));
  return lines.filter((_, index) => !told.has(named[index] ?? ''));
}

/** The same for the person. */
export function leftFilesMessage(lines: readonly string[]) {
  const named = lines.slice(0, MOST_NAMED).join('; ');
  const rest = lines.length - MOST_NAMED;
  return `Some files stay on this computer, because Trellane can’t save them. ${named}${rest > 0 ? `; and ${rest} more` : ''}.`;
}
