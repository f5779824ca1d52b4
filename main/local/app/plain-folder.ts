import { lstat, mkdir, realpath } from 'node:fs/promises';
import { dirname } from 'node:path';
import { hasCode } from '../../base/errors/index.ts';
import { LocalPreparationError } from './preparation.ts';

/** Makes sure that a folder is there for this account alone, and that no link stands anywhere on the way to it. */
export async function plainPreparationDirectory(path: string): Promise<void> {
  if (await isPlainFolder(path)) return;
  if (dirname(path) !== path) await plainPreparationDirectory(dirname(path));
  await mkdir(path, { mode: 0o700 }).catch((error) => {
    if (!hasCode(error, 'EEXIST')) throw error;
  });
  if (!(await isPlainFolder(path))) throw linked();
}

async function isPlainFolder(path: string) {
  const found = await lstat(path).catch((error) => {
    if (hasCode(error, 'ENOENT')) return null;
    throw error;
  });
  if (found && (!found.isDirectory() || (await realpath(path)) !== path)) throw linked();
  return !!found;
}

const linked = () => new LocalPreparationError('A preparation directory is linked or replaced.');
