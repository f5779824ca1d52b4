import { randomUUID } from 'node:crypto';
import {
  copyFile,
  cp,
  lstat,
  mkdir,
  mkdtemp,
  readdir,
  readFile,
  writeFile,
} from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { z } from 'zod';
import { objectId } from '../../../shared/cloud/index.ts';
import { createTakenNames } from '../../../shared/git/index.ts';
import { move } from '../../../shared/move.ts';
import { parsedJson } from '../../../shared/parsed.ts';
import { hasCode } from '../../base/errors/index.ts';
import { checkOut } from './checkout.ts';
import { joinedFile } from './joined-file.ts';
import { localFile, ownContextPath, walkFiles } from './local-files.ts';
import { leadsAway, linksOf } from './plain-tree.ts';
import {
  headOf,
  listCommit,
  newestKnown,
  openRepository,
  replaceFile,
  sameFile,
  type TreeListing,
} from './repository.ts';

/** Stands beside a parked working copy and tells what it still holds. */
const contextRecoveryRecord = z.object({
  recovery: z.string(),
  staged: z.string(),
  previousHead: objectId.nullable(),
  head: objectId,
  retained: z.array(z.string()),
  conflicts: z.array(z.string()),
});
export type ContextRecoveryRecord = z.infer<typeof contextRecoveryRecord>;

export interface Recovery {
  folder: string;
  retained: string[];
  conflicts: string[];
}

/**
 * Rebuilds a working copy at a commit whose objects it already holds. Local edits that the cloud has not
 * touched are carried over, and joined where it has; the old copy is parked beside the new one, whole.
 */
export async function recoverContextCheckout(dir: string, head: string): Promise<Recovery> {
  const parent = dirname(dir);
  const staged = await mkdtemp(join(parent, `${basename(dir)}-incoming-`));
  await openRepository(staged);
  await cp(join(dir, '.git/objects'), join(staged, '.git/objects'), {
    recursive: true,
    force: false,
  });
  const current = await listCommit(staged, head);
  await checkOut(staged, new Map(), current.files, head);

  const previousHead = await headOf(dir);
  const base = await commonCommit(staged, previousHead, head);
  const previous = await listCommit(staged, base);
  const { retained, conflicts } = await carryEdits(dir, staged, previous, current);

  const recovery = join(parent, `${basename(dir)}-recovery-${randomUUID()}`);
  const record: ContextRecoveryRecord = {
    recovery,
    staged,
    previousHead,
    head,
    retained,
    conflicts,
  };
  await writeFile(`${recovery}.json`, `${JSON.stringify(record)}\n`, { flag: 'wx', mode: 0o600 });
  await move(dir, recovery);
  try {
    await move(staged, dir);
  } catch (error) {
    await move(recovery, dir);
    throw error;
  }
  return { folder: recovery, retained, conflicts };
}

/**
 * The newest commit of the old copy that the cloud's history holds. What an agent committed behind it counts
 * as its edit, like a file that it only changed.
 */
async function commonCommit(dir: string, previousHead: string | null, head: string) {
  const history = new Set<string>();
  await newestKnown(dir, head, (commit) => {
    history.add(commit);
    return false;
  });
  return newestKnown(dir, previousHead, (commit) => history.has(commit));
}

async function carryEdits(dir: string, staged: string, old: TreeListing, now: TreeListing) {
  const [previous, current] = [old.files, now.files];
  const retained: string[] = [];
  const conflicts: string[] = [];
  // Many systems take "Notes.md" and "notes.md" for one file; the cloud never holds both.
  const take = createTakenNames(current.keys());
  const local = new Set<string>();
  const links = await linksOf(dir);
  for await (const path of walkFiles(dir, ownContextPath(dir, old))) local.add(path);

  for (const path of new Set([...previous.keys(), ...local])) {
    if (leadsAway(links, path)) {
      conflicts.push(path);
      continue;
    }
    const file = await localFile(join(dir, path), previous.get(path));
    if (file !== 'other' && sameFile(file, previous.get(path))) continue;
    if (!file || file === 'other') conflicts.push(path);
    else if (!sameFile(previous.get(path), current.get(path))) {
      if (await holds(staged, path, file.oid)) continue;
      const [before, after] = [previous.get(path), current.get(path)];
      const versions = { path, before, after, local: file };
      const joined = await joinedFile(staged, join(dir, path), versions);
      if (joined)
        await replaceFile(staged, path, joined.content, joined.executable ? 0o755 : 0o644);
      (joined ? retained : conflicts).push(path);
    } else if (!current.has(path) && !take(path)) conflicts.push(path);
    else if (await copied(join(dir, path), join(staged, path))) retained.push(path);
    else conflicts.push(path);
  }
  return { retained: retained.sort(), conflicts: conflicts.sort() };
}

async function holds(dir: string, path: string, oid: string) {
  const file = await localFile(join(dir, path));
  return file !== undefined && file !== 'other' && file.oid === oid;
}

async function copied(from: string, to: string): Promise<boolean> {
  try {
    await mkdir(dirname(to), { recursive: true, mode: 0o700 });
    if ((await lstat(to).catch(() => undefined))?.isDirectory()) return false;
    await copyFile(from, to);
    return true;
  } catch (error) {
    if (hasCode(error, 'EISDIR', 'ENOTDIR', 'EEXIST', 'EACCES')) return false;
    throw error;
  }
}

/** Puts the new copy in its place, and answers its record, when the process ended between the two renames of a rebuild. */
export async function finishInterruptedRecovery(
  dir: string,
): Promise<ContextRecoveryRecord | undefined> {
  if (await lstat(dir).catch(() => undefined)) return undefined;
  const parent = dirname(dir);
  const names = await readdir(parent).catch(() => []);
  for (const name of names) {
    if (!name.startsWith(`${basename(dir)}-recovery-`) || !name.endsWith('.json')) continue;
    const text = await readFile(join(parent, name), 'utf8').catch(() => '');
    const record = contextRecoveryRecord.safeParse(parsedJson(text)).data;
    if (!record || dirname(record.staged) !== parent) continue;
    // Without the parked copy the rebuild ended before its first rename, and an older copy was still in use.
    if ((await exists(record.recovery)) && (await exists(record.staged))) {
      await move(record.staged, dir);
      return record;
    }
  }
  return undefined;
}

const exists = async (path: string) => (await lstat(path).catch(() => undefined))?.isDirectory();
