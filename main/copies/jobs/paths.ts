import { lstat, mkdir, realpath } from 'node:fs/promises';
import { dirname } from 'node:path';
import { hasCode } from '../../base/errors/index.ts';
import { standingAt } from '../../base/files/index.ts';

/** A source names its files itself, so none of its paths may lead out of the copy on any system. */
export function safePath(path: string): string {
  const isUnsafe =
    /[\\\0]/.test(path) ||
    /^[a-z]:/i.test(path) ||
    path.split('/').some((segment) => ['', '.', '..'].includes(segment));
  if (isUnsafe) throw new Error('The source contains an unsafe file path.');
  return path;
}

/** Every folder that leads to a path, from the first segment on, with the path itself at the end. */
export function prefixes(path: string): string[] {
  const segments = path.split('/');
  return segments.map((_, index) => segments.slice(0, index + 1).join('/'));
}

/** macOS has these as links to folders of the same name below "/private". */
const SYSTEM_LINKS = ['/var', '/tmp', '/etc'];

export const LINKED_FOLDER = 'The copy destination contains a linked or invalid directory.';

/** Fails unless the path and every folder above it are real ones; missing ones can be made on the way. */
export async function plainDirectory(path: string, create = false): Promise<void> {
  const parent = dirname(path);
  if (parent !== path) await plainDirectory(parent, create);
  await plainLevel(path, create);
}

/** The same where the folders above are known to be real ones. */
export async function plainLevel(path: string, create: boolean): Promise<void> {
  let found = await standingAt(path);
  if (!found && create) {
    await mkdir(path, { mode: 0o700 }).catch((error) => {
      if (!hasCode(error, 'EEXIST')) throw error;
    });
    found = await lstat(path);
  }
  if (found?.isDirectory()) return;
  const isSystemLink = found?.isSymbolicLink() && SYSTEM_LINKS.includes(path);
  if (!isSystemLink || (await realpath(path)) !== `/private${path}`) throw new Error(LINKED_FOLDER);
}
