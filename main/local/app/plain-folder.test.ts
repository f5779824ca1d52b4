/*
 * Checks that missing parents are made, that a second call accepts what is there, and that a link
 * on the way is refused.
 */
import { mkdir, mkdtemp, realpath, rm, symlink } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { plainPreparationDirectory } from './index.ts';

let folder: string;
beforeEach(async () => {
  // Without the real path, a temporary folder that is reached by a link would itself be refused.
  folder = await realpath(await mkdtemp(join(tmpdir(), 'trellane-plain-')));
});
afterEach(() => rm(folder, { recursive: true, force: true }));

test('a folder is made on a way without links, and nowhere else', async () => {
  await plainPreparationDirectory(join(folder, 'one/two'));
  await mkdir(join(folder, 'elsewhere'));
  await symlink(join(folder, 'elsewhere'), join(folder, 'one/link'));
  await plainPreparationDirectory(join(folder, 'one/two'));
  await expect(plainPreparationDirectory(join(folder, 'one/link/three'))).rejects.toThrow(
    'A preparation directory is linked or replaced.',
  );
});
