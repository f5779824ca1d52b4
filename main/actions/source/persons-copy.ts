import { mkdir, readFile, realpath } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import { z } from 'zod';
import { readableText } from '../../../shared/cloud/index.ts';
import { joinTexts } from '../../../shared/join-texts.ts';
import { lineEndOf, withLineEnds } from '../../../shared/line-ends.ts';
import { atomicExchange, standingAt } from '../../base/files/index.ts';
import { removeEmptyFolders } from '../../repositories/context/index.ts';
import { noteActionsFiles } from '../../repositories/website-source/index.ts';

/** The text of a file; null where there is none. */
export type Text = string | null;

/** By their paths, files as they were reviewed, and as an Action has changed them. */
export const storedChange = z.record(
  z.string(),
  z.strictObject({ before: z.string().nullable(), after: z.string() }),
);
export type Change = z.infer<typeof storedChange>;

/** Somebody who saves all the time has to be done at some time. */
const MOST_TRIES = 5;

/**
 * Joins a change into the person's working copy, in place of what an earlier look has left there of it. What people have
 * written stays as it is. Answers what the copy shows now, and the files that show it not, or not as it is now: there
 * somebody has changed the same lines.
 */
export async function showChange(
  root: string,
  earlier: Change,
  change: Change,
): Promise<{ shown: Change; kept: string[] }> {
  // Found as they are, they are no work of the person's own.
  const whole = Object.entries(change).map(([path, { after }]) => ({ path, content: after }));
  await noteActionsFiles(root, whole);
  const shown: Change = {};
  const kept: string[] = [];
  for (const path of new Set([...Object.keys(earlier), ...Object.keys(change)])) {
    const steps = { out: earlier[path], into: change[path] };
    const end = await changeFile(root, path, (own) => exchanged(own, steps));
    if (end?.shows) shown[path] = end.shows;
    if (!end || end.isKept) kept.push(path);
  }
  return { shown, kept };
}

interface Exchanged {
  text: Text;
  shows?: Change[string] | undefined;
  isKept?: boolean;
}

function exchanged(
  own: Text,
  { out, into }: { out: Change[string] | undefined; into: Change[string] | undefined },
): Exchanged {
  // Whoever has put a file away, as into Git's stash, may bring it back with what it showed.
  if (out && own === null) return { text: own, shows: out, isKept: into !== undefined };
  const without = out ? withChange(own, { from: out.after, to: out.before }) : own;
  if (without === undefined) return { text: own, shows: out, isKept: true };
  if (!into) return { text: without };
  const text = withChange(without, { from: into.before, to: into.after });
  if (text === undefined || text === null) return { text: without, isKept: true };
  // Somebody may have written a part of it before: that is to stay.
  const later = withChange(text, { from: into.after, to: into.before });
  const isWhole = plain(later) === plain(without);
  return { text, shows: isWhole ? into : { before: without, after: text } };
}

/** Makes a change of one text in another; nothing where somebody has changed the same lines there. */
function withChange(own: Text, { from, to }: { from: Text; to: Text }): Text | undefined {
  const [text, before, after] = [plain(own), plain(from), plain(to)];
  if (text === before) return to;
  if (text === after) return own;
  if (text === null || before === null || after === null) return undefined;
  return joinTexts(before, { first: after, second: text, prose: true, whole: true });
}

/** Line ends are no change. */
export const plain = <Some extends Text | undefined>(text: Some) =>
  (text && withLineEnds(text, '\n')) as Some;

/** Changes a text file of the copy. Answers nothing where none can stand, or somebody writes in it all the time. */
export async function changeFile<End extends { text: Text }>(
  root: string,
  path: string,
  work: (own: Text) => End | Promise<End>,
): Promise<End | undefined> {
  const file = join(root, path);
  for (let tries = MOST_TRIES; tries; tries--) {
    const found = await standingAt(file).catch(() => null);
    if (found === null || (found && (!found.isFile() || found.nlink !== 1))) return undefined;
    const bytes = found ? await readFile(file) : null;
    const own = bytes && readableText(bytes);
    if (own === undefined) return undefined;
    const end = await work(own);
    if (plain(end.text) === plain(own)) return end;
    const to = own && end.text ? withLineEnds(end.text, lineEndOf(own)) : end.text;
    await mkdir(dirname(file), { recursive: true });
    if (!(await isInPlace(file))) return undefined;
    const mode = (found?.mode ?? 0o644) & 0o777;
    if (await atomicExchange(file, { from: bytes, to }, mode)) {
      if (to === null) await removeEmptyFolders(root, dirname(path));
      return end;
    }
  }
  return undefined;
}

/** No folder on the way to the file is a link. */
const isInPlace = async (file: string) =>
  (await realpath(dirname(file)).catch(() => undefined)) === resolve(dirname(file));
