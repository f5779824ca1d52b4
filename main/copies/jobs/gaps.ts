import type { CopyNotes } from '../../../shared/cloud/index.ts';

/** What a proven copy may lack beside what its links lead to, in sentences for people. */
export function gapsOf({ places, unreadRoutines = [] }: CopyNotes): string[] {
  const gaps: string[] = [];
  if (places === null)
    gaps.push(
      'WordPress could not say where its settings, contents, plugins and uploads lie: the backup holds what is in the website’s folder.',
    );
  if (places?.beside?.length)
    gaps.push(
      `The backup lacks what the website needs outside of its folder: ${places.beside.join(', ')}.`,
    );
  if (places?.others?.length)
    gaps.push(
      `The backup leaves out other websites below this one, which need backups of their own: ${places.others.join(', ')}.`,
    );
  if (unreadRoutines.length)
    gaps.push(
      `The backup lacks the functions and procedures of the database, which its account may not read: ${unreadRoutines.join(', ')}.`,
    );
  return gaps;
}
