import { randomUUID } from 'node:crypto';
import { copyFile, mkdir, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { absentFiles } from './checkout.ts';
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

/** Brings files back to what they are in a commit, and answers the folder in which the edited ones lie from now on. */
export async function putBack(dir: string, commit: string | null, paths: readonly string[]) {
  const folder = `${dir}-recovery-${randomUUID()}`;
  const { files } = await listCommit(dir, commit);
  for (const path of paths) {
    const kept = join(folder, path);
    await mkdir(dirname(kept), { recursive: true, mode: 0o700 });
    await copyFile(join(dir, path), kept);
    const former = files.get(path);
    if (!former) await rm(join(dir, path), { force: true });
    else
      await replaceFile(
        dir,
        path,
        await readBlob(dir, former.oid),
        former.executable ? 0o755 : 0o644,
      );
  }
  return folder;
}
