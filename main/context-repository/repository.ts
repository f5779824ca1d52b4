import { randomUUID } from 'node:crypto';
import fs from 'node:fs';
import { access, mkdir, readFile, rename, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';
import { constants, deflate, inflate } from 'node:zlib';
import git from 'isomorphic-git';

const packed = promisify(deflate);
const unpacked = promisify(inflate);

const MAX_STORED_BYTES = 8_001_000;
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
  if (!exists) await git.init({ fs, dir, defaultBranch: 'main' });
}

export const headOf = (dir: string) => resolve(dir, 'HEAD');
export const cloudCommitOf = (dir: string) => resolve(dir, CLOUD_REF);

async function resolve(dir: string, ref: string): Promise<string | null> {
  return git.resolveRef({ fs, dir, ref }).catch(() => null);
}

/** Makes the commit the working copy's own: branch, HEAD and the mark of the cloud's newest commit. */
export async function pointTo(dir: string, commit: string) {
  await replaceFile(dir, '.git/refs/heads/main', `${commit}\n`);
  await replaceFile(dir, '.git/HEAD', 'ref: refs/heads/main\n');
  await replaceFile(dir, `.git/${CLOUD_REF}`, `${commit}\n`);
}

const objectFile = (id: string) => `.git/objects/${id.slice(0, 2)}/${id.slice(2)}`;

/** An object in its stored form, or nothing when it does not lie in a readable file of its own. */
export async function readObject(dir: string, id: string): Promise<Buffer | undefined> {
  try {
    const data = await readFile(join(dir, objectFile(id)));
    return await unpacked(data, { maxOutputLength: MAX_STORED_BYTES });
  } catch {
    return undefined;
  }
}

/** Keeps an object that has been checked against its id. */
export async function writeObject(dir: string, id: string, data: Buffer) {
  const content = await packed(data, { level: constants.Z_BEST_SPEED });
  await replaceFile(dir, objectFile(id), content, 0o444);
}

/** The bytes of a file as a commit holds them. */
export async function readBlob(dir: string, oid: string): Promise<Uint8Array> {
  const object = await readObject(dir, oid);
  if (object) return object.subarray(object.indexOf(0) + 1);
  return (await git.readBlob({ fs, dir, oid })).blob;
}

/**
 * Replaces a file of a working copy in one step, so that a process killed in the middle leaves no half of
 * it. What such a kill leaves behind lies in Git's folder, where it counts as nobody's file.
 */
export async function replaceFile(
  dir: string,
  path: string,
  content: string | Uint8Array,
  mode = 0o644,
) {
  const temporary = join(dir, '.git', `incoming-${randomUUID()}`);
  const file = join(dir, path);
  await writeFile(temporary, content, { flag: 'wx', mode });
  await rename(temporary, file).catch(async () => {
    await mkdir(dirname(file), { recursive: true, mode: 0o700 });
    await rename(temporary, file);
  });
}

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
  const list = async (oid: string, prefix: string): Promise<void> => {
    const { tree } = await git.readTree({ fs, dir, oid, cache });
    await Promise.all(
      tree.map(async ({ path: name, mode, oid, type }) => {
        const path = `${prefix}${name}`;
        listing.entries.push({ name, mode });
        if (type === 'tree') {
          listing.folders.add(path);
          await list(oid, `${path}/`);
        } else listing.files.set(path, { oid, executable: mode === '100755' });
      }),
    );
  };
  if (commit) await list(commit, '');
  return listing;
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
    const { commit } = await git.readCommit({ fs, dir, oid, cache });
    for (const parent of commit.parent) {
      if (seen.has(parent)) continue;
      seen.add(parent);
      waiting.push(parent);
    }
  }
  return null;
}
