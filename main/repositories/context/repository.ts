import fs, { readFileSync } from 'node:fs';
import { access, mkdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import {
  objectIdOf,
  placeFile,
  readObject,
  safeName,
  writeObject,
} from '../../../shared/git/index.ts';
import { inSlices } from '../../base/files/index.ts';
import { commitLinks, type TreeEntry, treeEntries } from '../git-formats/index.ts';
import { gitLibrary } from './git-library.ts';

const MOST_VERSIONS = 500;

/** Remembers the newest commit that came from the cloud: what an agent commits itself lies behind it. */
const CLOUD_REF = 'refs/remotes/trellane/main';

export interface TrackedFile {
  oid: string;
  executable: boolean;
}
export type FileMap = Map<string, TrackedFile>;

export const sameFile = (one: TrackedFile | undefined, other: TrackedFile | undefined) =>
  one?.oid === other?.oid && one?.executable === other?.executable;

/** Makes the folder and its Git repository where they are missing. */
export async function openRepository(dir: string) {
  await mkdir(dir, { recursive: true, mode: 0o700 });
  const exists = await access(join(dir, '.git')).then(
    () => true,
    () => false,
  );
  if (!exists) {
    await (await gitLibrary()).init({ fs, dir, defaultBranch: 'main' });
    // The Finder leaves this file in every folder that a person opens there.
    await replaceFile(dir, '.git/info/exclude', '.DS_Store\n');
  }
  await keepLineEnds(dir);
}

/**
 * Git for Windows would end the lines in its own way, and every file of them would count as changed. Where somebody has
 * chosen that for this folder, their files stand there so.
 */
export async function keepLineEnds(dir: string) {
  const settings = await readFile(join(dir, '.git/config'), 'utf8').catch(() => undefined);
  if (settings === undefined || /^\s*autocrlf\s*=/im.test(settings)) return;
  await (await gitLibrary()).setConfig({ fs, dir, path: 'core.autocrlf', value: false });
}

export const headOf = (dir: string) => resolve(dir, 'HEAD');
export const cloudCommitOf = (dir: string) => resolve(dir, CLOUD_REF);

// What lies in files of its own is read here: Git's library takes a hundred times as long for each, and each reply asks
// for dozens.

async function resolve(dir: string, ref: string): Promise<string | null> {
  const known = storedRef(dir, ref);
  if (known) return known;
  const git = await gitLibrary();
  return git.resolveRef({ fs, dir, ref }).catch(() => null);
}

function storedRef(dir: string, ref: string): string | undefined {
  try {
    const text = readFileSync(join(gitFolder(dir), ref), 'latin1');
    const branch = ref === 'HEAD' && /^ref: (refs\/\S+)\n$/.exec(text)?.[1];
    return branch ? storedRef(dir, branch) : /^([0-9a-f]{40})\n$/.exec(text)?.[1];
  } catch {
    return undefined;
  }
}

/** Makes the commit the working copy's own: branch, HEAD and the mark of the cloud's newest commit. */
export async function pointTo(dir: string, commit: string) {
  await replaceFile(dir, '.git/refs/heads/main', `${commit}\n`);
  await replaceFile(dir, '.git/HEAD', 'ref: refs/heads/main\n');
  await replaceFile(dir, `.git/${CLOUD_REF}`, `${commit}\n`);
}

const gitFolder = (dir: string) => join(dir, '.git');
export const readStored = (dir: string, id: string) => readObject(gitFolder(dir), id);
export const writeStored = (dir: string, id: string, data: Buffer) =>
  writeObject(gitFolder(dir), id, data);

/** The bytes of a file as a commit holds them. */
export async function readBlob(dir: string, oid: string): Promise<Uint8Array> {
  const object = await readStored(dir, oid);
  if (object) return object.subarray(object.indexOf(0) + 1);
  return (await (await gitLibrary()).readBlob({ fs, dir, oid })).blob;
}

/** Replaces a file of a working copy in one step. */
export const replaceFile = (
  dir: string,
  path: string,
  content: string | Uint8Array,
  mode?: number,
) => placeFile(gitFolder(dir), join(dir, path), content, { mode });

export interface TreeListing {
  files: FileMap;
  folders: Set<string>;
  /** Modes and names as they stand, for callers that admit only some. */
  entries: { name: string; mode: string }[];
}

/** Every file and folder of a commit; no commit has none. */
export async function listCommit(dir: string, commit: string | null): Promise<TreeListing> {
  const listing: TreeListing = { files: new Map(), folders: new Set(), entries: [] };
  const cache = {};
  const folders = commit ? [{ oid: commit, prefix: '' }] : [];
  await inSlices(folders, async ({ oid, prefix }) => {
    const tree =
      (await storedTree(dir, oid)) ??
      (await (await gitLibrary()).readTree({ fs, dir, oid, cache })).tree.map(
        ({ path: name, ...entry }) => ({ ...entry, name }),
      );
    for (const { name, mode, oid } of tree) {
      const path = `${prefix}${name}`;
      listing.entries.push({ name, mode });
      if (mode === FOLDER) {
        listing.folders.add(path);
        folders.push({ oid, prefix: `${path}/` });
      } else listing.files.set(path, { oid, executable: mode === '100755' });
    }
  });
  return listing;
}

const FOLDER = '040000';
const PLAIN_MODES = /^(?:40000|100644|100755)$/;

/** The entries of a tree, or of a commit's; nothing where Git's library has to find or to judge them. */
async function storedTree(dir: string, oid: string): Promise<TreeEntry[] | undefined> {
  const object = await readStored(dir, oid);
  if (!object || objectIdOf(object) !== oid) return undefined;
  const body = object.subarray(object.indexOf(0) + 1);
  if (object.toString('latin1', 0, 7) === 'commit ') {
    const tree = commitLinks(body)?.tree;
    return tree ? storedTree(dir, tree) : undefined;
  }
  const entries = object.toString('latin1', 0, 5) === 'tree ' ? treeEntries(body) : undefined;
  if (!entries?.every(({ name, mode }) => safeName(name) && PLAIN_MODES.test(mode)))
    return undefined;
  return entries.map((entry) => ({ ...entry, mode: entry.mode.padStart(6, '0') }));
}

/** The newest version of a file that is the wanted one, as far back as somebody could have worked on it. */
export async function formerVersion(
  dir: string,
  path: string,
  isWanted: (content: Uint8Array) => boolean,
): Promise<Uint8Array | undefined> {
  const git = await gitLibrary();
  const cache = {};
  const seen = new Set<string>();
  const commits = await git.log({ fs, dir, depth: MOST_VERSIONS, cache }).catch(() => []);
  for (const { oid: commit } of commits) {
    const at = { fs, dir, oid: commit, filepath: path, cache };
    const found = await git.readBlob(at).catch(() => undefined);
    if (!found || seen.has(found.oid)) continue;
    if (isWanted(found.blob)) return found.blob;
    seen.add(found.oid);
  }
  return undefined;
}

/** The newest commit on the way back from `start` that `known` admits. */
export async function newestKnown(
  dir: string,
  start: string | null,
  known: (commit: string) => boolean,
): Promise<string | null> {
  const cache = {};
  const waiting = start ? [start] : [];
  const seen = new Set(waiting);
  for (const oid of waiting) {
    if (known(oid)) return oid;
    const { commit } = await (await gitLibrary()).readCommit({ fs, dir, oid, cache });
    for (const parent of commit.parent) {
      if (seen.has(parent)) continue;
      seen.add(parent);
      waiting.push(parent);
    }
  }
  return null;
}
