import { lstatSync } from 'node:fs';
import { lstat, rm, rmdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { inGroups } from './groups.ts';
import { writeIndex } from './index-file.ts';
import { type JoinedFile, joinedFile } from './joined-file.ts';
import { localFile, walkFiles } from './local-files.ts';
import {
  type FileMap,
  pointTo,
  readBlob,
  replaceFile,
  sameFile,
  type TrackedFile,
} from './repository.ts';

/** Brings a working copy to another commit as `bringFiles` does. Where a path stands in the way, it stays at the former one. */
export async function checkOut(
  dir: string,
  from: FileMap,
  to: FileMap,
  commit: string,
): Promise<string[]> {
  const inTheWay = await bringFiles(dir, from, to);
  if (!inTheWay.length) await pointTo(dir, commit);
  return inTheWay;
}

/**
 * Brings a working copy from one commit's files to another's without losing local work: a text that was changed here and
 * there is joined. Answers the paths that stand in the way. A file that already holds the new bytes is no conflict: after
 * a save every saved file does.
 */
export async function bringFiles(dir: string, from: FileMap, to: FileMap): Promise<string[]> {
  const changed = new Set([...from.keys(), ...to.keys()]);
  for (const path of changed) if (sameFile(from.get(path), to.get(path))) changed.delete(path);
  const deleted = absentFiles(
    dir,
    [...to.keys()].filter((path) => !changed.has(path)),
  );

  const conflicts: string[] = [];
  const outdated: string[] = [];
  const seen = new Map<string, TrackedFile | undefined>();
  const joined = new Map<string, JoinedFile>();
  await inGroups([...changed, ...deleted], async (path) => {
    const [before, after] = [from.get(path), to.get(path)];
    const local = await localFile(join(dir, path), before ?? after);
    if (local !== 'other') seen.set(path, local);
    if (local === 'other') {
      if (await givesWay(dir, path, (taken) => from.has(taken) && !to.has(taken)))
        outdated.push(path);
      else conflicts.push(path);
    } else if (!local && !changed.has(path)) outdated.push(path);
    else if (sameFile(local, before)) outdated.push(path);
    else if (!sameFile(local, after)) {
      const file = await joinedFile(dir, join(dir, path), { path, before, after, local });
      if (file) joined.set(path, file);
      (file ? outdated : conflicts).push(path);
    }
  });
  if (conflicts.length) return conflicts.sort();

  // An agent may still be writing. What it changes from here on is found here, and stays.
  const edited: string[] = [];
  const isUntouched = async (path: string) => {
    if (!seen.has(path)) return true;
    const local = await localFile(join(dir, path), from.get(path) ?? to.get(path));
    if (local !== 'other' && sameFile(local, seen.get(path))) return true;
    edited.push(path);
    return false;
  };
  const removed = outdated.filter((path) => !to.has(path));
  await inGroups(removed, async (path) => {
    if (await isUntouched(path)) await rm(join(dir, path), { force: true });
  });
  for (const path of removed) await removeEmptyFolders(dir, dirname(path));
  // Where "a.md" and "A.md" are one file, removing the old name has taken the new one along.
  const lost = removed.length ? absentFiles(dir, [...to.keys()]) : [];
  await inGroups([...new Set([...outdated, ...lost])], async (path) => {
    const file = to.get(path);
    if (!file) return;
    const { executable, content } = joined.get(path) ?? {
      ...file,
      content: await readBlob(dir, file.oid),
    };
    const mode = executable ? 0o755 : 0o644;
    if (lost.includes(path) || (await isUntouched(path)))
      await replaceFile(dir, path, content, mode);
  });
  if (edited.length) return edited.sort();
  await writeIndex(dir, to);
  return [];
}

/** Which of the files are not there as files. Asking for thousands one promise each takes many times as long. */
export const absentFiles = (dir: string, paths: string[]): string[] =>
  paths.filter((path) => {
    try {
      return !lstatSync(join(dir, path), { throwIfNoEntry: false })?.isFile();
    } catch {
      return true;
    }
  });

/** Whether a folder where a file comes, or a file where a folder comes, leaves with this checkout. */
async function givesWay(dir: string, path: string, leaves: (path: string) => boolean) {
  const steps = path.split('/');
  if (steps.some((_, count) => count > 0 && leaves(steps.slice(0, count).join('/')))) return true;
  const folder = await lstat(join(dir, path)).catch(() => undefined);
  if (!folder?.isDirectory()) return false;
  for await (const inner of walkFiles(join(dir, path), () => true))
    if (!leaves(`${path}/${inner}`)) return false;
  return true;
}

/** Removes a folder and those around it, as far as nothing is left in them. */
export async function removeEmptyFolders(dir: string, folder: string) {
  for (let path = folder; path !== '.'; path = dirname(path)) {
    const removed = await rmdir(join(dir, path)).then(
      () => true,
      () => false,
    );
    if (!removed) return;
  }
}
