import { cp, rm } from 'node:fs/promises';
import { dirname, join, parse } from 'node:path';
import { move } from '../../../shared/move.ts';

/**
 * Copies a folder to a place where nothing stands. It is made beside that until it is whole: what a sudden end leaves
 * behind is in nobody's way.
 */
export async function copyWhole(from: string, to: string) {
  const beside = join(dirname(to), `.${parse(to).base}.part`);
  await rm(beside, { recursive: true, force: true });
  await cp(from, beside, {
    recursive: true,
    preserveTimestamps: true,
    errorOnExist: true,
    force: false,
    verbatimSymlinks: true,
  });
  await move(beside, to);
}
