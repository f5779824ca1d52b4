/*
 * Writes reviewed text files into a new "source/" folder and later reads that folder back to find
 * which files were added or altered. Both steps need the same reviewed list, because collecting
 * compares against the list the caller passes in and not against a record on disk. The walk drops
 * ignored entries first, then refuses paths, links, sizes and binary content it can't accept, and
 * only then compares text. Any refusal throws, so a caller gets the complete set of changes or
 * none.
 */
import { mkdir, readdir, readFile, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { isSafeSourcePath, UNCHANGED_SOURCE } from '../../../shared/cloud/index.ts';
import { lineEndOf, withLineEnds } from '../../../shared/line-ends.ts';
import { standingAt } from '../../base/files/index.ts';
import { ownFiles } from './own-files.ts';
import {
  DELETED,
  MOST_CHANGED_CHARACTERS,
  MOST_CHANGED_FILES,
  MOST_FILE_BYTES,
  type SourceFile,
} from './source-file.ts';

/** Lays the reviewed source out in "source/", which must not stand there yet. */
export async function prepareTaskSource(folder: string, files: readonly SourceFile[]) {
  const source = join(folder, 'source');
  await mkdir(source, { mode: 0o700 });
  for (const { path, content } of files) {
    if (!isSafeSourcePath(path)) throw new Error('Invalid source path.');
    const file = join(source, path);
    await mkdir(dirname(file), { recursive: true, mode: 0o700 });
    // With "wx" a path listed twice fails here instead of overwriting the first file.
    await writeFile(file, content, { flag: 'wx', mode: 0o600 });
  }
}

/**
 * The files of "source/" that are new or differ from the reviewed ones. A repository may hold more than an Action may
 * change, unless `most` is said of all of them.
 */
export async function collectTaskSource(
  folder: string,
  reviewed: readonly SourceFile[],
  most = MOST_CHANGED_FILES,
): Promise<SourceFile[]> {
  const source = join(folder, 'source');
  if (!(await standingAt(source))?.isDirectory()) throw new Error('Source directory was replaced.');
  // Each reviewed file leaves this map once the walk meets it, so whatever remains afterwards was
  // deleted.
  const missing = new Map(reviewed.map(({ path, content }) => [path, content]));
  const changed: SourceFile[] = [];
  let characters = 0;
  let taken = 0;
  const isOwn = await ownFiles(source, missing.keys());

  async function walk(prefix: string) {
    for (const name of await readdir(join(source, prefix))) {
      const path = `${prefix}${name}`;
      const found = await standingAt(join(source, path));
      // Ignored entries are skipped before the path check: an ignored hidden folder is passed
      // over, while one that isn't ignored stops the collection.
      if (!(await isOwn(path, name, found?.isDirectory() === true))) continue;
      if (!isSafeSourcePath(path))
        throw new Error('Preparation produced a hidden or sensitive source path.');
      if (found?.isDirectory()) {
        await walk(`${path}/`);
        continue;
      }
      if (!found?.isFile()) throw new Error('Linked source files are not allowed.');
      if (found.size > MOST_FILE_BYTES || taken === most)
        throw new Error('Prepared source exceeds the file limit.');
      taken++;
      const before = missing.get(path);
      const content = asWritten(textOf(await readFile(join(source, path))), before);
      missing.delete(path);
      if (content === before) continue;
      if (changed.length === MOST_CHANGED_FILES)
        throw new Error('Prepared changes exceed the supported source limit.');
      changed.push({ path, content });
      // The added one stands for the comma between entries of the JSON list.
      characters += JSON.stringify({ path, content }).length + 1;
      if (characters >= MOST_CHANGED_CHARACTERS) throw new Error('Prepared changes exceed 2 MB.');
    }
  }
  await walk('');
  if (missing.size) throw new Error(DELETED);
  if (!changed.length) throw new Error(UNCHANGED_SOURCE);
  return changed;
}

/** With the line ends that the repository has: editors on Windows write others. */
function asWritten(content: string, before: string | undefined): string {
  // Converts only if the reviewed text used one line end throughout: "a\r\nb\r\n" turns an edited
  // "a\nc\n" into "a\r\nc\r\n". New files and mixed ones stay as written.
  const end = before === undefined ? undefined : lineEndOf(before);
  return end && withLineEnds(before ?? '', end) === before ? withLineEnds(content, end) : content;
}

/**
 * Decoding is strict and keeps a leading byte order mark, so an untouched file compares equal.
 * Invalid UTF-8 and a NUL character end in the same error.
 */
function textOf(bytes: Buffer): string {
  try {
    const text = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes);
    if (!text.includes('\0')) return text;
  } catch {}
  throw new Error('Binary source changes are not supported.');
}
