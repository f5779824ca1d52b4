/*
 * Keeps a notice in the working folder about files that can't be saved, and words the same news
 * for the person. The notice is also the memory: lines already in it aren't returned again.
 */
import { readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { type LeftFile, leftFiles } from '../context-repository/index.ts';
import { atomicFile, standingAt } from '../files/index.ts';

const MOST_NAMED = 20;
const HEADING = '# Files that stay on this computer';
const REASONS: Record<LeftFile['reason'], string> = {
  link: 'a link, which could lead anywhere',
  name: 'its name has letters or signs that a repository does not take',
  size: 'larger than 8 MB',
  text: 'not a text in UTF-8',
  taken: 'another file or folder has this name, perhaps in other letters',
};

/**
 * Tells the agent which of its files can't be saved, and why. Answers what it has not been told before, so that the
 * person hears of each once.
 */
export async function nameLeftFiles(folder: string): Promise<string[]> {
  const lines: string[] = [];
  for (const name of ['context', 'skills']) {
    const copy = join(folder, '.trellane', name);
    // A folder without this copy has nothing to report.
    if (!(await standingAt(copy))?.isDirectory()) continue;
    for (const { path, reason } of await leftFiles(copy))
      lines.push(`${name}/${path}: ${REASONS[reason]}`);
  }
  const notice = join(folder, 'context-recovery.md');
  const known = (await standingAt(notice))?.isFile() ? await readFile(notice, 'utf8') : '';
  // What stands before the heading is kept as it is; what follows is the list written last time.
  const [others = '', former = ''] = known.split(HEADING);
  const text = [others.trim(), lines.length ? section(lines) : ''].filter(Boolean).join('\n\n');
  // With neither other text nor lines left, the notice itself is removed.
  if (text) await atomicFile(notice, `${text}\n`);
  else if (known) await rm(notice);
  // Whole lines are compared, so a file whose reason has changed counts as new.
  const told = new Set(former.split('\n'));
  return lines.filter((line) => !told.has(`- .trellane/${line}`));
}

const section = (lines: readonly string[]) => `${HEADING}

Everything else is saved. Rename or convert these where the user needs them in Trellane too:

${lines.map((line) => `- .trellane/${line}`).join('\n')}`;

/** The same for the person. */
export function leftFilesMessage(lines: readonly string[]) {
  const named = lines.slice(0, MOST_NAMED).join('; ');
  // With 23 lines, 20 are named and "and 3 more" follows.
  const rest = lines.length - MOST_NAMED;
  return `Some files stay on this computer, because Trellane can’t save them. Everything else is saved. ${named}${rest > 0 ? `; and ${rest} more` : ''}.`;
}
