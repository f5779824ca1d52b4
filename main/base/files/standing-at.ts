import { lstat } from 'node:fs/promises';
import { hasCode } from '../errors/index.ts';

/** What stands at a path, links not followed; nothing where nothing stands. */
export const standingAt = (path: string) =>
  lstat(path).catch((error) => {
    if (hasCode(error, 'ENOENT')) return undefined;
    throw error;
  });
