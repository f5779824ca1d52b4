import { mkdir, realpath, rm } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import { isSafeSourcePath } from '../../../shared/cloud/index.ts';
import { blobId } from '../../../shared/git/index.ts';
import { atomicFile, standingAt } from '../../base/files/index.ts';
import { listCommit, localFile } from '../../repositories/context/index.ts';
import type { SourceSnapshot } from './source-file.ts';

interface Reviewed extends Pick<SourceSnapshot, 'files'> {
  /** By their paths, the Git ids of what Actions have made of files so far. */
  former: Readonly<Record<string, readonly string[]>>;
}

/**
 * Shows in a working copy what waits for its review on staging, since the next change is made on top of it. A file with
 * work of the person's own stays as it is.
 */
export async function showReviewed(
  root: string,
  commit: string,
  { files, former }: Reviewed,
  signal: AbortSignal,
): Promise<void> {
  const { files: downloaded } = await listCommit(root, commit);
  const present = async (path: string) => {
    signal.throwIfAborted();
    const known = downloaded.get(path);
    const found = await localFile(join(root, path), known);
    const id = found === 'other' ? found : found?.oid;
    // What is missing here was removed by the person, unless it has never been here.
    const isOurs = id ? id === known?.oid || former[path]?.includes(id) : !known;
    return { id, isOurs };
  };
  for (const { path, content } of files) {
    if (!isSafeSourcePath(path)) throw new Error('Invalid source path.');
    const { id, isOurs } = await present(path);
    if (!isOurs || id === blobId(Buffer.from(content))) continue;
    const file = join(root, path);
    await mkdir(dirname(file), { recursive: true });
    const mode = ((await standingAt(file))?.mode ?? 0o644) & 0o777;
    if (await isInPlace(file)) await atomicFile(file, content, signal, mode);
  }
  const reviewed = new Set(files.map(({ path }) => path));
  for (const path of Object.keys(former)) {
    if (reviewed.has(path) || downloaded.has(path) || !isSafeSourcePath(path)) continue;
    const { id, isOurs } = await present(path);
    // An Action that was declined has added it.
    if (id && isOurs && (await isInPlace(join(root, path)))) await rm(join(root, path));
  }
}

/** No folder on the way to the file is a link. */
const isInPlace = async (file: string) =>
  (await realpath(dirname(file)).catch(() => undefined)) === resolve(dirname(file));
