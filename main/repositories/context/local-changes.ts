import { lstatSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import {
  localDocumentPath,
  MAX_FILE_BYTES,
  MOST_FILES,
  readableText,
  safeContextPath,
} from '../../../shared/cloud/index.ts';
import { blobId, createTakenNames, fitsDisks, safeName } from '../../../shared/git/index.ts';
import { inSlices } from '../../base/files/index.ts';
import { absentFiles } from './checkout.ts';
import { isClosed, isExecutable, ownContextPath, walkFiles } from './local-files.ts';
import { cloudCommitOf, headOf, listCommit, sameFile, type TrackedFile } from './repository.ts';

const ADMITTED_MODES = new Set(['040000', '100644', '100755']);

/** A context document that an agent changed, as the cloud knows it. */
export interface DocumentChange {
  path: string;
  id?: string;
  revision?: number;
  title?: string;
  /** Where its file lay, if the agent has moved it. */
  from?: string;
}

export interface Change {
  path: string;
  oid: string;
  bytes: number;
  executable: boolean;
  document?: DocumentChange;
}

/** A file that no repository takes, and why. */
export interface LeftFile {
  path: string;
  reason: 'link' | 'name' | 'length' | 'size' | 'closed' | 'text' | 'taken' | 'full' | 'deleted';
}

/** What an agent commits itself is an edit like any other, so the cloud's newest known commit counts. */
export async function savedBase(dir: string) {
  const known = await cloudCommitOf(dir);
  const usable = known && (await listCommit(dir, known).catch(() => undefined));
  return usable ? known : headOf(dir);
}

/** What there is to save; what no repository takes stays on this computer, and holds nothing else up. */
export const unsavedIn = async (dir: string) => changesSince(dir, await savedBase(dir), []);

/** The documents that somebody has moved in a working copy, as the cloud knows them. */
export async function movedDocuments(
  dir: string,
  known: readonly { id: string; path: string; revision: number; title: string }[],
): Promise<DocumentChange[]> {
  const { files } = await listCommit(dir, await savedBase(dir));
  if (!absentFiles(dir, [...files.keys()]).length) return [];
  const { moved } = await unsavedIn(dir);
  return moved.flatMap(({ path, from }) => {
    const document = known.find((one) => localDocumentPath(one) === from);
    if (!document) return [];
    const { id, revision, title } = document;
    return { path, from, id, revision, title };
  });
}

/** What differs from the newest version that came from the cloud; nothing where none has come yet. */
export async function editedFiles(dir: string): Promise<string[] | undefined> {
  const base = await savedBase(dir);
  if (!base) return undefined;
  const { changes, left } = await changesSince(dir, base, []);
  const present = left.filter(({ reason }) => reason !== 'deleted');
  return [...changes, ...present].map(({ path }) => path);
}

interface LocalChanges {
  changes: Change[];
  left: LeftFile[];
  /** Files that lie under another name now, where that is the only thing that has happened to them. */
  moved: { path: string; from: string }[];
}

/** What there is to save, and apart from it what no repository takes. */
export async function changesSince(
  dir: string,
  base: string | null,
  documentChanges: readonly DocumentChange[],
): Promise<LocalChanges> {
  const baseline = await listCommit(dir, base);
  if (!baseline.entries.every(({ name, mode }) => safeName(name) && ADMITTED_MODES.has(mode)))
    throw new Error('The local context baseline is invalid; files were preserved.');
  const documents = new Map(documentChanges.map((document) => [document.path, document]));
  const own = ownContextPath(dir, baseline);
  const enter = async (path: string, name: string, folder: boolean) => {
    if (!(await own(path, name, folder))) return false;
    if (safeName(name)) return true;
    left.push({ path, reason: 'name' });
    return false;
  };

  const changes: Change[] = [];
  const left: LeftFile[] = [];
  const paths: string[] = [];
  for await (const path of walkFiles(dir, enter)) paths.push(path);
  const standing = new Map<string, StandingFile | LeftFile['reason']>();
  await inSlices(paths, (path) => {
    standing.set(path, standingFile(join(dir, path), baseline.files.get(path)));
  });

  const take = createTakenNames(baseline.files.keys());
  for (const path of paths) {
    const file = standing.get(path);
    if (typeof file !== 'object') {
      if (file) left.push({ path, reason: file });
      continue;
    }
    const { isText, ...found } = file;
    const known = baseline.files.get(path);
    const document = documents.get(path);
    // An unchanged file has news only for a document that the cloud already knows.
    if (!document?.id && sameFile(found, known)) continue;
    if (!known && !fitsDisks(path)) {
      left.push({ path, reason: 'length' });
      continue;
    }
    if (safeContextPath(path) && !isText) left.push({ path, reason: 'text' });
    // A document that has moved makes room for itself.
    else if (!known && !document?.id && !take(path)) left.push({ path, reason: 'taken' });
    else changes.push({ path, ...found, document });
  }
  const gone = absentFiles(dir, [...baseline.files.keys()]).filter((path) => !standing.has(path));
  const moved = changes.flatMap(({ path, oid }) => {
    if (baseline.files.has(path)) return [];
    const [from, ...others] = gone.filter((former) => baseline.files.get(former)?.oid === oid);
    return from && !others.length ? [{ path, from }] : [];
  });
  for (const path of gone)
    if (!moved.some(({ from }) => from === path)) left.push({ path, reason: 'deleted' });
  const { fitting, others } = whatFits(changes, baseline.files);
  const full = others.map(({ path }) => ({ path, reason: 'full' }) as const);
  return { changes: fitting, left: [...left, ...full], moved };
}

type StandingFile = Pick<Change, 'oid' | 'bytes' | 'executable'> & { isText: boolean };

/** A file as it lies there, or why no repository takes it. */
function standingFile(
  file: string,
  known: TrackedFile | undefined,
): StandingFile | LeftFile['reason'] {
  const state = lstatSync(file);
  const { mode, nlink, size } = state;
  if (!state.isFile() || nlink !== 1) return 'link';
  if (size > MAX_FILE_BYTES) return 'size';
  let data: Buffer;
  try {
    data = readFileSync(file);
  } catch (error) {
    if (isClosed(error)) return 'closed';
    throw error;
  }
  const isText = readableText(data) !== undefined;
  return { oid: blobId(data), bytes: size, executable: isExecutable(mode, known), isText };
}

/** A repository has room for so many files only. Documents go first: people read them. */
export function whatFits<File extends { path: string }>(
  files: readonly File[],
  present: { size: number; has(path: string): boolean },
  most = MOST_FILES,
) {
  const order = ({ path }: File) => (safeContextPath(path) ? 0 : 1);
  const fitting: File[] = [];
  const others: File[] = [];
  let room = most - present.size;
  for (const file of files.toSorted((one, other) => order(one) - order(other)))
    (present.has(file.path) || room-- > 0 ? fitting : others).push(file);
  return { fitting, others };
}
