import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import { isSafeSourcePath } from '../../../shared/cloud/index.ts';
import { blobId } from '../../../shared/git/index.ts';
import { localFile } from '../../repositories/context/index.ts';
import { broughtFiles, noteActionsFiles } from '../../repositories/website-source/index.ts';
import { changeFile } from './persons-copy.ts';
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
  commit: string | null,
  { files, former = {} }: Reviewed,
  signal: AbortSignal,
): Promise<void> {
  const brought = await broughtFiles(root, commit);
  const present = async (path: string) => {
    signal.throwIfAborted();
    const known = brought.get(path);
    const found = await localFile(join(root, path), known, former[path]);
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
  /** Somebody may have begun to write in it since. */
  const bring = (path: string, text: string | null) =>
    changeFile(root, path, async (own) => ({ text: (await present(path)).isOurs ? text : own }));
  for (const { path, content } of newer) await bring(path, content);
  const reviewed = new Set(files.map(({ path }) => path));
  for (const path of new Set([...Object.keys(former), ...brought.keys()])) {
    if (reviewed.has(path) || !isSafeSourcePath(path)) continue;
    const { id, isOurs } = await present(path);
    // It is gone from the repository, or an Action that was declined has added it.
    if (id && isOurs && (await isReviewable(join(root, path)))) await bring(path, null);
  }
}

/** Of other files the review says nothing. */
const isReviewable = async (file: string) => (await stat(file)).size <= MOST_FILE_BYTES;
