/*
 * Hashes a list of documents below ".trellane/context" one after another, and rejects the whole
 * call at the first unfit path. The list is checked first, then the form of each path, and only
 * then the disk.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { MAX_FILE_BYTES, safeContextPath } from '../../../shared/cloud/index.ts';
import { hashOf } from '../../../shared/hash.ts';
import { SafeToolError } from '../../base/errors/index.ts';
import { standingAt } from '../../base/files/index.ts';

const MOST_PATHS = 2000;

/** The digests of the documents that a Study has written, in the order of their paths. */
export async function studyDocumentHashes(
  folder: string,
  paths: readonly string[],
): Promise<{ path: string; hash: string }[]> {
  // The Set drops repeats, so two equal paths give size 1 against length 2.
  if (!paths.length || paths.length > MOST_PATHS || new Set(paths).size < paths.length)
    throw new SafeToolError('Choose the fixed Study targets without duplicates.');
  const hashes = [];
  for (const path of paths) {
    if (path.length > 500 || !safeContextPath(path))
      throw new SafeToolError('Use the saved relative Study document path.');
    hashes.push({ path, hash: hashOf(await plainDocument(folder, path)) });
  }
  return hashes;
}

async function plainDocument(folder: string, path: string): Promise<Buffer> {
  const steps = ['.trellane', 'context', ...path.split('/')];
  // Each level is checked from the top down: for "docs/a.md", three directories and then the file.
  // Looking only at the full path would miss a symlinked parent.
  for (let depth = 1; depth <= steps.length; depth++) {
    const place = join(folder, ...steps.slice(0, depth));
    const found = await standingAt(place);
    if (!found)
      throw new SafeToolError(`${path} is not there. Name it as it lies below .trellane/context.`);
    const last = depth === steps.length;
    const plain = last
      ? found.isFile() && found.nlink === 1 && found.size <= MAX_FILE_BYTES
      : found.isDirectory();
    if (!plain)
      throw new SafeToolError('The Study document is not a plain local file; preserve the draft.');
  }
  return readFile(join(folder, ...steps));
}
