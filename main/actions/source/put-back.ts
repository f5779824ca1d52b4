import { createHash } from 'node:crypto';
import fs from 'node:fs';
import { copyFile, cp, mkdir, rm, rmdir } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { atomicFile, standingAt } from '../../base/files/index.ts';
import { gitLibrary, listCommit, readBlob, sameFile } from '../../repositories/context/index.ts';
import { gitIndexFingerprint } from '../../repositories/git-formats/index.ts';
import type { BoundSource } from './bound.ts';
import { standingFiles } from './inventory.ts';
import { isInPlace } from './reviewed-copy.ts';

export interface PutBack {
  /** Their changed versions are kept. */
  files: string[];
  /** What stays as it is: it holds the person's own work, or nobody knows how it was. */
  left: string[];
}

interface Attempted {
  before: BoundSource;
  /** A copy of Git's index from then. */
  index: string;
  /** The folder for what has changed since, which need not exist. */
  keep: string;
  /** When the Action began to work: what is older was only ignored before. */
  since: number;
  /** Whatever was touched later is somebody else's. */
  until: number;
}

/** Brings a working copy back to how it was before an Action whose changes nobody has taken. May be done again. */
export async function putBackSource({
  before,
  index,
  keep,
  since,
  until,
}: Attempted): Promise<PutBack> {
  const { root, fingerprints } = before;
  const isLater = async (file: string) => ((await standingAt(file))?.mtimeMs ?? 0) > until;
  const committed = await putBackCommit(before, basename(dirname(keep)), until);
  const { files: tracked } = await listCommit(root, before.revision);
  const texts = new Map(before.files.map(({ path, content }) => [path, content]));
  const now = await standingFiles(root);

  async function formerContent(path: string) {
    const text = texts.get(path);
    if (text !== undefined && !(now.has(path) && before.protected.includes(path))) return text;
    const blob = tracked.get(path);
    const content = blob && (await readBlob(root, blob.oid));
    return content && sha256(content) === fingerprints[path] ? content : undefined;
  }

  async function putBack(path: string): Promise<boolean> {
    const file = join(root, path);
    const wasThere = Object.hasOwn(fingerprints, path);
    const content = wasThere ? await formerContent(path) : undefined;
    if (wasThere && content === undefined) return false;
    if (now.has(path)) await keepCopy(file, join(keep, path));
    if (content === undefined) {
      await removeWithFolders(root, path);
      return true;
    }
    await mkdir(dirname(file), { recursive: true });
    if (!(await isInPlace(file))) return false;
    const found = await standingAt(file);
    const usual = tracked.get(path)?.executable ? 0o755 : 0o644;
    await atomicFile(file, content, undefined, found?.isFile() ? found.mode & 0o777 : usual);
    return true;
  }

  const wasIgnored = (path: string) =>
    !Object.hasOwn(fingerprints, path) && fs.lstatSync(join(root, path)).ctimeMs < since;
  const changed = [...new Set([...now.keys(), ...Object.keys(fingerprints)])].filter(
    (path) => now.get(path) !== fingerprints[path] && !committed.has(path) && !wasIgnored(path),
  );
  // A folder's time tells when something was removed there, until something else is.
  const later = new Set<string>();
  for (const path of changed)
    if (await isLater(join(root, now.has(path) ? path : dirname(path)))) later.add(path);
  const done: PutBack = { files: [], left: [] };
  // New ones leave first: one may stand where the way to a former one was.
  const isNew = (path: string) => Number(!Object.hasOwn(fingerprints, path));
  for (const path of changed.sort((one, other) => isNew(other) - isNew(one))) {
    const isBack = !later.has(path) && (await putBack(path).catch(() => false));
    done[isBack ? 'files' : 'left'].push(path);
  }
  const staged = join(root, '.git/index');
  const isStaged = (await gitIndexFingerprint(root).catch(() => '')) !== before.index;
  if (isStaged && !committed.size && !(await isLater(staged))) await copyFile(index, staged);
  return done;
}

/**
 * Takes back what was committed or checked out meanwhile; the commit keeps a name of its own. Answers the files of one
 * that is the person's: it holds only their own work, or came later.
 */
async function putBackCommit(
  { root, revision, branch, protected: own }: BoundSource,
  name: string,
  until: number,
): Promise<ReadonlySet<string>> {
  const git = await gitLibrary();
  const at = { fs, dir: root, force: true };
  const head = await git.resolveRef({ ...at, ref: 'HEAD' });
  if (head === revision && ((await git.currentBranch(at)) ?? null) === branch) return new Set();
  const [{ files: then }, { files: now }] = [
    await listCommit(root, revision),
    await listCommit(root, head),
  ];
  const paths = [...new Set([...then.keys(), ...now.keys()])].filter(
    (path) => !sameFile(then.get(path), now.get(path)),
  );
  const { commit } = await git.readCommit({ ...at, oid: head });
  const isLater = commit.committer.timestamp * 1000 > until;
  if (isLater || (paths.length && paths.every((path) => own.includes(path)))) return new Set(paths);
  await git.writeRef({ ...at, ref: `refs/trellane/${name}`, value: head });
  const ref = branch ? `refs/heads/${branch}` : 'HEAD';
  await git.writeRef({ ...at, ref, value: revision });
  if (branch) await git.writeRef({ ...at, ref: 'HEAD', value: ref, symbolic: true });
  return new Set();
}

const sha256 = (content: Uint8Array) => createHash('sha256').update(content).digest('hex');

/** An earlier copy stays beside it. */
async function keepCopy(file: string, target: string) {
  let place = target;
  for (let count = 2; await standingAt(place); count++) place = `${target}.${count}`;
  await mkdir(dirname(place), { recursive: true, mode: 0o700 });
  await cp(file, place, { verbatimSymlinks: true, recursive: true, preserveTimestamps: true });
}

async function removeWithFolders(root: string, path: string) {
  await rm(join(root, path), { recursive: true, force: true });
  for (let folder = dirname(path); folder !== '.'; folder = dirname(folder)) {
    const isRemoved = await rmdir(join(root, folder)).then(
      () => true,
      () => false,
    );
    if (!isRemoved) return;
  }
}
