/*
 * Keeps a verified copy of the runtime files in a profile. Preparation returns an existing
 * generation if it passes verification; otherwise it moves that one aside and builds a new one in
 * a staging folder, which gets its final name only after passing the same check. Verification
 * walks the tree and compares it with the registered folders and digests.
 */
import { randomUUID } from 'node:crypto';
import {
  chmod,
  lstat,
  mkdir,
  readdir,
  readFile,
  realpath,
  symlink,
  writeFile,
} from 'node:fs/promises';
import { join, resolve } from 'node:path';
import type { RuntimeFile } from '../../../content/index.ts';
import { hashOf } from '../../../shared/hash.ts';
import { move } from '../../../shared/move.ts';
import { keyedQueue, standingAt } from '../../base/files/index.ts';
import {
  brightfenProfile,
  foldersOf,
  generationIn,
  identityOf,
  isPlainFile,
  makeProfile,
  type ProfileIdentity,
  together,
} from './core-profile.ts';

const LINKED_FILE = 'Brightfen core contains a linked file.';

/**
 * The same on Windows, where links to files need special rights and folders cannot be sealed. The
 * generation itself is what the tools read, and a junction in it leads to the person's own files.
 */
export function windowsCore(files: readonly RuntimeFile[], identity = identityOf(files)) {
  const folders = foldersOf(files);
  const digests = new Map(files.map(({ path, sha256 }) => [path, sha256]));
  const inTurn = keyedQueue();

  // Resolves when the tree holds the registered files unchanged and the link to the person's
  // folder, with nothing added. It rejects at a deviation and repairs nothing.
  async function verify(root: string, user: string) {
    const met = new Set<string>();

    async function walk(folder: string, parent: string) {
      // `lstat` does not follow links, so a junction in place of a folder is refused here.
      if (!(await lstat(folder)).isDirectory())
        throw new Error('Brightfen core contains a linked directory.');
      await together(await readdir(folder, { withFileTypes: true }), async (entry) => {
        // Joined with a forward slash, not the platform's separator, because the registered paths
        // are compared in that form.
        const path = parent + entry.name;
        const full = join(folder, entry.name);
        met.add(path);
        // Matches at the top level alone, since deeper paths carry their parent's name. A junction
        // is listed as a symbolic link; its target is compared but not entered, so the person's
        // files are not checked against digests.
        if (path === 'user') {
          if (!entry.isSymbolicLink() || (await realpath(full)) !== (await realpath(user)))
            throw new Error('Brightfen user directory was replaced.');
        } else if (entry.isDirectory()) {
          if (!folders.has(path))
            throw new Error('Brightfen core contains an unregistered directory.');
          await walk(full, `${path}/`);
        } else {
          if (!digests.has(path)) throw new Error('Brightfen core contains an unregistered file.');
          if (!isPlainFile(await lstat(full))) throw new Error(LINKED_FILE);
          if (hashOf(await readFile(full)) !== digests.get(path))
            throw new Error('Brightfen core was modified.');
        }
      });
    }

    await walk(root, '');
    // The walk notices what is extra or changed; this notices what is absent.
    if (!['user', ...digests.keys()].every((path) => met.has(path)))
      throw new Error('Brightfen core is incomplete.');
  }

  async function install(generation: string, user: string) {
    const stage = join(generation, '..', `.install-${randomUUID()}`);
    await mkdir(stage);
    // One after another, as `mkdir` without `recursive` fails if the parent does not exist yet:
    // the list must name parents before children.
    for (const folder of folders) await mkdir(join(stage, folder));
    await together(files, async ({ path, text }) => {
      const file = join(stage, path);
      await writeFile(file, text, { flag: 'wx' });
      await chmod(file, 0o444);
    });
    await symlink(user, join(stage, 'user'), 'junction');
    // Checked before the move, so a faulty stage never takes the generation's name.
    await verify(stage, user);
    await move(stage, generation);
    await verify(generation, user);
  }

  /** Returns the generation's folder, in which every runtime file and the person's own files stand. */
  function prepare(base: string, person: ProfileIdentity): Promise<string> {
    const root = brightfenProfile(resolve(base), person);
    return inTurn(root, async () => {
      await makeProfile(resolve(base), root, LINKED_FILE);
      const user = join(root, 'user');
      const generation = generationIn(root, identity);
      if (await standingAt(generation))
        try {
          await verify(generation, user);
          return generation;
        } catch {
          // Frees the place for the new installation while keeping the rejected copy under a
          // random name. If this move fails, the preparation fails too.
          await move(generation, join(root, 'cores', `.retired-${randomUUID()}`));
        }
      await install(generation, user);
      return generation;
    });
  }

  return { identity, prepare, verify };
}
