import { createHash } from 'node:crypto';
import { rm } from 'node:fs/promises';
import { standingAt } from '../../base/files/index.ts';
import { LocalPreparationError } from '../app/index.ts';
import { newFile } from './new-file.ts';
import { isUnchanged } from './plain-file.ts';

/** A file that the app makes for a prepared website. */
export interface OwnFile {
  path: string;
  content: string;
}

/** Writes it once. Later it must still be as it was written: a file is never replaced. */
export async function writeOwned({ path, content }: OwnFile, signal: AbortSignal): Promise<void> {
  // A crash may have left it here, with a second name or a part of its content.
  const made = `${path}.tmp`;
  await rm(made, { force: true });
  if (!(await standingAt(path))) await newFile(path, content, made);
  else if (!(await isAsWritten({ path, content }, signal)))
    throw new LocalPreparationError(
      'Local configuration contains changes. Existing files were preserved; reconcile them before continuing.',
    );
}

export const isAsWritten = ({ path, content }: OwnFile, signal: AbortSignal): Promise<boolean> =>
  isUnchanged(path, createHash('sha256').update(content).digest('hex'), signal);
