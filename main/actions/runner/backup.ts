import { hostname } from 'node:os';
import type { AttemptBackup } from '../../../shared/cloud/index.ts';
import { cloudErrorMessage } from '../../../shared/errors/index.ts';
import { type Attempt, targetOf } from './attempt.ts';

/** A fresh copy of the website on this computer. */
export interface WebsiteBackup extends AttemptBackup {
  /** Links out of the website's account, or to nowhere, that nobody has accepted as missing. */
  missing: readonly { path: string; place: string }[];
  /** What else it lacks, in sentences. */
  gaps: readonly string[];
}

export interface BackedUp {
  backup?: AttemptBackup;
  /** Why the website can't be brought back as a whole; the agent then decides with that in mind. */
  warning?: string;
  /** Where the backup is, for the people who read how the work went. */
  note: string;
}

export const NO_BACKUP: BackedUp = { note: '' };

export async function backUp(
  { options, task, signal, stage }: Attempt,
  isAnew = false,
): Promise<BackedUp> {
  await stage('Preparing a website copy and recovery backup.');
  try {
    if (!options.verifyCopy) throw new Error('Automatic backup is unavailable on this desktop.');
    const { at, folder, missing, gaps } = await options.verifyCopy(
      targetOf(task),
      task.attempt,
      signal,
      stage,
      isAnew,
    );
    signal.throwIfAborted();
    const backup = { at, folder };
    const place = `A backup of the website was made before this work. It is on the computer ${hostname()}. Its folder is \`${folder}\`.`;
    const links = missing.map(({ path, place }) => `${path} → ${place || '?'}`).join(', ');
    const warnings = [
      ...(links ? [`The backup holds nothing of what these links lead to: ${links}.`] : []),
      ...gaps,
    ];
    if (!warnings.length) return { backup, note: place };
    const warning = warnings.join(' ');
    return { backup, warning, note: `${place} ${warning}` };
  } catch (error) {
    signal.throwIfAborted();
    await stage(
      'The automatic backup could not finish. Checking recovery options before continuing.',
    );
    const warning = cloudErrorMessage(error, 'The automatic backup could not finish.');
    return { warning, note: `No backup of the website was made before this work. ${warning}` };
  }
}
