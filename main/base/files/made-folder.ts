import { mkdir } from 'node:fs/promises';
import { hasCode } from '../errors/index.ts';
import { standingAt } from './standing-at.ts';

/**
 * Makes a folder for this account alone where nothing stands yet, and tells who can reach what stands there; nothing
 * where that is no folder. The folder around it must exist.
 */
export async function madeFolder(path: string): Promise<'private' | 'open' | undefined> {
  await mkdir(path, { mode: 0o700 }).catch((error) => {
    if (!hasCode(error, 'EEXIST')) throw error;
  });
  const found = await standingAt(path);
  if (!found?.isDirectory()) return;
  return found.mode & 0o077 ? 'open' : 'private';
}
