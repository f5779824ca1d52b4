import { randomUUID } from 'node:crypto';
import { chmodSync, lstatSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { chmod, mkdir, readdir, readlink, rename, rm, symlink } from 'node:fs/promises';
import { join } from 'node:path';
import type { RuntimeFile } from '../../../content/index.ts';
import { hashOf } from '../../../shared/hash.ts';
import { inSlices, keyedQueue, standingAt } from '../../base/files/index.ts';
import {
  brightfenProfile,
  foldersOf,
  identityOf,
  isPlainFile,
  makeProfile,
  makeProfileFolder,
  type ProfileIdentity,
} from './core-profile.ts';

const ENTRIES = [
  'brightfen.md',
  'system-skills',
  'brightfen-skills',
  'agents',
  'system-agents',
  'trellane-website-template',
  'connectors',
];
const WRITE_BITS = 0o222;

/**
 * Installs the runtime files as a read-only copy in a person's profile, on macOS and Linux. The copy is
 * compared with the program's own files at every preparation; one that differs is moved aside and
 * installed anew, never mended in place.
 */
export function sealedCore(files: readonly RuntimeFile[]) {
  const identity = identityOf(files);
  const folders = foldersOf(files);
  const registered = new Set(files.map(({ path }) => path));
  const inTurn = keyedQueue();

  /** Resolves when the folder holds exactly the runtime files, and none can be written when sealed. */
  async function verify(root: string, sealed = true) {
    await makeProfileFolder(root);
    const walked = ['.'];
    await inSlices(walked, (folder) => {
      const found = lstatSync(join(root, folder));
      if (!found.isDirectory() || (sealed && found.mode & WRITE_BITS))
        throw new Error('Brightfen core directory was modified.');
      for (const entry of readdirSync(join(root, folder), { withFileTypes: true })) {
        const path = join(folder, entry.name);
        if (entry.isDirectory()) {
          if (!folders.has(path))
            throw new Error('Brightfen core contains an unregistered directory.');
          walked.push(path);
        } else if (!entry.isFile() || !registered.has(path))
          throw new Error('Brightfen core contains an unregistered file.');
      }
    });
    await inSlices(folders, (folder) => {
      if (!lstatSync(join(root, folder)).isDirectory())
        throw new Error('Brightfen core contains a linked directory.');
    });
    await inSlices(files, ({ path, sha256 }) => {
      const file = join(root, path);
      const found = lstatSync(file);
      if (!isPlainFile(found)) throw new Error('Brightfen core contains a linked file.');
      if (found.mode & WRITE_BITS || hashOf(readFileSync(file)) !== sha256)
        throw new Error(
          'Brightfen core was modified. Reinstall the verified app core before continuing.',
        );
    });
  }

  async function install(generation: string) {
    const stage = join(generation, '..', `.install-${randomUUID()}`);
    try {
      await mkdir(stage, { mode: 0o700 });
      for (const folder of folders) mkdirSync(join(stage, folder), { mode: 0o700 });
      await inSlices(files, ({ path, text }) => {
        const file = join(stage, path);
        writeFileSync(file, text, { flag: 'wx', mode: 0o444 });
        // The process's own mask may have taken bits away.
        chmodSync(file, 0o444);
      });
      await verify(stage, false);
      for (const folder of [...folders].reverse()) chmodSync(join(stage, folder), 0o555);
      await rename(stage, generation);
      await chmod(generation, 0o555);
    } catch (error) {
      await unseal(stage)
        .then(() => rm(stage, { recursive: true }))
        .catch(() => {});
      throw error;
    }
  }

  /** A generation that is not what it should be is put aside, so that the caller finds its place free. */
  async function isIntact(generation: string): Promise<boolean> {
    const found = await standingAt(generation);
    if (!found) return false;
    try {
      await verify(generation);
      return true;
    } catch {
      if (found.isDirectory()) await chmod(generation, 0o700);
      await rename(generation, join(generation, '..', `.retired-${randomUUID()}`));
      return false;
    }
  }

  /** Returns the profile's folder, in which every runtime file and the person's own files stand. */
  function prepare(base: string, person: ProfileIdentity): Promise<string> {
    const root = brightfenProfile(base, person);
    return inTurn(root, async () => {
      await makeProfile(
        base,
        root,
        'Personal system-memory.md must be a regular file, not a link. Restore the original file before continuing.',
      );
      const generation = join(root, 'cores', identity);
      if (!(await isIntact(generation))) {
        await install(generation);
        await verify(generation);
      }
      for (const name of ENTRIES) await linkEntry(root, name);
      await switchCurrent(root, `cores/${identity}`);
      return root;
    });
  }

  return { identity, prepare, verify };
}

async function unseal(folder: string) {
  await chmod(folder, 0o700);
  for (const entry of await readdir(folder, { withFileTypes: true }))
    if (entry.isDirectory()) await unseal(join(folder, entry.name));
}

async function linkEntry(root: string, name: string) {
  const entry = join(root, name);
  const target = `current/${name}`;
  const found = await standingAt(entry);
  if (found?.isSymbolicLink() && (await readlink(entry)) === target) return;
  if (found) await rename(entry, join(root, `.retired-entry-${name}-${randomUUID()}`));
  await symlink(target, entry);
}

/** Readers see the old generation or the new one: the new link takes the old one's place in one step. */
async function switchCurrent(root: string, target: string) {
  const current = join(root, 'current');
  const found = await standingAt(current);
  if (found?.isSymbolicLink()) {
    if ((await readlink(current)) === target) return;
  } else if (found) await rename(current, join(root, `.retired-current-${randomUUID()}`));
  const next = join(root, `.current-${randomUUID()}`);
  await symlink(target, next);
  await rename(next, current);
}
