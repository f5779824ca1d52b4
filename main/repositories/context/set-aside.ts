import { randomUUID } from 'node:crypto';
import { mkdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { move } from '../../../shared/move.ts';
import { standingAt } from '../../base/files/index.ts';
import { absentFiles } from './checkout.ts';
import { changesSince, savedBase } from './local-changes.ts';
import type { Recovery } from './recovery.ts';
import { listCommit, readBlob, replaceFile } from './repository.ts';

/** What somebody wrote in a working copy, and the cloud does not have. */
export interface SetAsideEdits {
  /** The address of the repository. */
  repository: string;
  /** Where they lie, each at its path. */
  folder: string;
  paths: string[];
  /** Why the service takes them not, in its words; absent where others had changed the same lines. */
  refusal?: string;
  /** The cloud has them after all, though not as they were meant; `refusal` says why. */
  isSaved?: boolean;
  /** Nobody knows who wrote it: neither the conversation's agent nor the person. */
  byOthers?: boolean;
}
export type OnSetAside = (edits: SetAsideEdits) => void;

/** Names the texts of a parked copy that are not in the new one. Of a deleted file there is none. */
export function tellParked(
  repository: string,
  { folder, conflicts }: Pick<Recovery, 'folder' | 'conflicts'>,
  onSetAside: OnSetAside | undefined,
) {
  const deleted = new Set(absentFiles(folder, conflicts));
  const paths = conflicts.filter((path) => !deleted.has(path));
  if (paths.length) onSetAside?.({ repository, folder, paths });
}

/** Agents are told of what lies in a recovery; they don't look for it here. */
export const othersFolder = (dir: string) => `${dir}-others-${randomUUID()}`;

/**
 * The files of a working copy that differ from what the cloud has, each with its digest; none where it has given nothing
 * yet. What no repository takes counts in the place of a document alone.
 */
export async function editsSince(dir: string): Promise<Record<string, string>> {
  const base = (await standingAt(join(dir, '.git')))?.isDirectory() && (await savedBase(dir));
  if (!base) return {};
  const { changes, left } = await changesSince(dir, base, []);
  const { files } = await listCommit(dir, base);
  const replaced = left.filter(({ path, reason }) => reason !== 'deleted' && files.has(path));
  return Object.fromEntries([
    ...changes.map(({ path, oid }) => [path, oid]),
    ...replaced.map(({ path, reason }) => [path, reason]),
  ]);
}

/** Brings files back to what the cloud has, and answers where they lie from now on. */
export const takeOut = async (dir: string, paths: readonly string[]) =>
  putBack(dir, await savedBase(dir), paths, othersFolder(dir));

/** Brings files back to what they are in a commit, and answers the folder in which the edited ones lie from now on. */
export async function putBack(
  dir: string,
  commit: string | null,
  paths: readonly string[],
  folder = `${dir}-recovery-${randomUUID()}`,
) {
  const { files } = await listCommit(dir, commit);
  for (const path of paths) {
    const kept = join(folder, path);
    await mkdir(dirname(kept), { recursive: true, mode: 0o700 });
    // As it stands there: a link could lead to any file of the person.
    await move(join(dir, path), kept);
    const former = files.get(path);
    if (former)
      await replaceFile(
        dir,
        path,
        await readBlob(dir, former.oid),
        former.executable ? 0o755 : 0o644,
      );
  }
  return folder;
}
