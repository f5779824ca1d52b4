import { mkdir, readFile, realpath, rm } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import { isSafeSourcePath, readableText } from '../../../shared/cloud/index.ts';
import { blobId } from '../../../shared/git/index.ts';
import { atomicFile, standingAt } from '../../base/files/index.ts';
import { localFile } from '../../repositories/context/index.ts';
import { broughtFiles, noteActionsFiles } from '../../repositories/website-source/index.ts';
import { MOST_FILE_BYTES, type SourceSnapshot } from './source-file.ts';

interface Reviewed extends Pick<SourceSnapshot, 'files'> {
  /** By their paths, the Git ids of what Actions have made of files so far. */
  former?: Readonly<Record<string, readonly string[]>> | undefined;
}

/**
 * Brings a working copy to what the next change is made on top of: what is live, or waits for its review on staging. A
 * file with work of the person's own stays as it is.
 */
export async function showReviewed(
  root: string,
  commit: string,
  { files, former = {} }: Reviewed,
  signal: AbortSignal,
): Promise<void> {
  const brought = await broughtFiles(root, commit);
  const present = async (path: string) => {
    signal.throwIfAborted();
    const known = brought.get(path);
    const found = await localFile(join(root, path), known);
    const id = found === 'other' ? found : found?.oid;
    // What is missing here was removed by the person, unless it has never been here.
    const isOurs = id ? id === known?.oid || former[path]?.includes(id) : !known;
    return { id, isOurs };
  };
  const newer = [];
  for (const { path, content } of files) {
    if (!isSafeSourcePath(path)) throw new Error('Invalid source path.');
    const { id, isOurs } = await present(path);
    if (isOurs && id !== blobId(Buffer.from(content))) newer.push({ path, content });
  }
  await noteActionsFiles(root, newer);
  for (const { path, content } of newer) {
    const file = join(root, path);
    await mkdir(dirname(file), { recursive: true });
    const mode = ((await standingAt(file))?.mode ?? 0o644) & 0o777;
    if (await isInPlace(file)) await atomicFile(file, content, signal, mode);
  }
  const reviewed = new Set(files.map(({ path }) => path));
  for (const path of new Set([...Object.keys(former), ...brought.keys()])) {
    if (reviewed.has(path) || !isSafeSourcePath(path)) continue;
    const { id, isOurs } = await present(path);
    const file = join(root, path);
    // It is gone from the repository, or an Action that was declined has added it.
    if (id && isOurs && (await isInPlace(file)) && (await isReviewable(file))) await rm(file);
  }
}

/** Of other files the review says nothing. */
async function isReviewable(file: string) {
  const content = await readFile(file);
  return content.length <= MOST_FILE_BYTES && readableText(content) !== undefined;
}

/** No folder on the way to the file is a link. */
export const isInPlace = async (file: string) =>
  (await realpath(dirname(file)).catch(() => undefined)) === resolve(dirname(file));
