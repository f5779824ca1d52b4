/*
 * Reads a website copy for display: its list of files, the text of one file, and a search through
 * both names and contents. Files are listed from Git's index but measured on the disk. Before a
 * file's content is read, its path goes through the same check, which keeps links from leading out
 * of the copy. Limits on size, number and time keep large copies from holding up an answer.
 */
import { lstat, readFile, realpath } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { SourceFile, SourceSearch, SourceTree } from '../../../shared/bridge/index.ts';
import { gitLibrary } from '../context/index.ts';
import { gitFiles } from '../git-formats/index.ts';
import { headOf, isInside } from './existing-copy.ts';
import { safeSourcePath } from './paths.ts';

/**
 * Applies to the paths Git lists, before missing ones drop out: with 20,001 listed, the tree is
 * marked truncated even if it shows far fewer.
 */
const MAX_FILES = 20_000;
const MAX_FILE_BYTES = 1_048_576;
/**
 * Larger files can still be found by their path; only their content is passed over.
 */
const SEARCH_FILE_BYTES = 262_144;
/**
 * Looked at between files, so a read that has begun is still finished. The listing before it
 * doesn't count.
 */
const SEARCH_MILLISECONDS = 3000;
const MOST_MATCHES = 100;
const LONGEST_EXCERPT = 160;

export async function sourceTree(dir: string, repository: string): Promise<SourceTree> {
  const { revision = '', branch = 'main' } = await headOf(dir);
  const listed = await (await gitLibrary()).listFiles({ fs: gitFiles, dir });
  const files = [];
  for (const path of listed.slice(0, MAX_FILES)) {
    // The index still names files that were deleted from the disk; they drop out here, as do
    // links, which lstat doesn't follow.
    const entry = safeSourcePath(path)
      ? await lstat(join(dir, path)).catch(() => undefined)
      : undefined;
    if (entry?.isFile()) files.push({ path, sha: '', size: entry.size });
  }
  return { repository, branch, revision, path: dir, files, truncated: listed.length > MAX_FILES };
}

/**
 * The root must already be a real path, as both callers make it, because it is compared with one.
 * The last part of the path may not be a link, and the folder around it is resolved, so a linked
 * folder halfway can't lead outside either.
 */
async function inside(root: string, path: string) {
  if (!safeSourcePath(path)) throw new Error('Choose a file inside the website.');
  const full = join(root, path);
  const entry = await lstat(full).catch(() => undefined);
  const folder = entry?.isFile() && (await realpath(dirname(full)));
  if (!entry || !folder || !isInside(root, folder))
    throw new Error('This file is not in the website copy.');
  return { full, size: entry.size };
}

/**
 * Text in UTF-16 counts as binary, too, since its plain letters carry zero bytes.
 */
const isText = (content: Buffer) => !content.subarray(0, 8000).includes(0);

export async function sourceFile(dir: string, path: string): Promise<SourceFile> {
  const root = await realpath(dir);
  const { revision = '' } = await headOf(dir);
  const { full, size } = await inside(root, path);
  const shown = (content: string) => ({ path, revision, content });
  // Decided by the size from lstat, so that a large file is never loaded. 1,572,864 bytes are
  // shown as 1.5 MB; exactly 1,048,576 still open.
  if (size > MAX_FILE_BYTES)
    return shown(
      `This file is too large to show here (${(size / MAX_FILE_BYTES).toFixed(1)} MB). Open the folder to read it.`,
    );
  const content = await readFile(full);
  return shown(
    isText(content) ? content.toString() : 'This file is not text, so it is not shown here.',
  );
}

export async function searchSource(
  tree: () => Promise<SourceTree>,
  query: string,
): Promise<SourceSearch> {
  const needle = query.trim().toLowerCase();
  if (!needle) return { paths: [], matches: [], incomplete: false };
  const { path: dir = '', files } = await tree();
  const root = await realpath(dir);
  const until = Date.now() + SEARCH_MILLISECONDS;
  // Taken from the whole tree at once, so these are complete even when the search of contents
  // stops early.
  const paths = files.map(({ path }) => path).filter((path) => path.toLowerCase().includes(needle));
  const matches = [];
  for (const { path, size } of files) {
    // Asked before each further file, so a hundredth match in the very last file still counts as
    // complete.
    if (matches.length >= MOST_MATCHES || Date.now() > until)
      return { paths, matches, incomplete: true };
    if (size > SEARCH_FILE_BYTES) continue;
    const found = await inside(root, path).catch(() => undefined);
    const content = found && (await readFile(found.full).catch(() => undefined));
    if (!content || !isText(content)) continue;
    // One line for each file is enough, so a hundred matches are a hundred files.
    const line = content
      .toString()
      .split('\n')
      .find((text) => text.toLowerCase().includes(needle));
    if (line !== undefined) matches.push({ path, excerpt: line.trim().slice(0, LONGEST_EXCERPT) });
  }
  return { paths, matches, incomplete: false };
}
