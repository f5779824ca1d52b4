import { randomUUID } from 'node:crypto';
import { lstat, readFile, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import {
  type ContextSaveRequest,
  MAX_FILE_BYTES,
  MAX_FILES_PER_SAVE,
  readableText,
  repositoryRequestsAt,
  safeContextPath,
} from '../../../shared/cloud/index.ts';
import { blobId, createTakenNames, fitsDisks, safeName } from '../../../shared/git/index.ts';
import { CloudRequestError } from '../../base/errors/index.ts';
import { atomicFile } from '../../base/files/index.ts';
import { ask } from '../../cloud/call/index.ts';
import type { RepositoryApi } from './download.ts';
import { isClosed, isExecutable, ownPath, walkFiles } from './local-files.ts';
import { linksOf } from './plain-tree.ts';
import { cloudCommitOf, headOf, listCommit, openRepository, sameFile } from './repository.ts';
import { syncContextRepository } from './sync.ts';

const MOST_BATCH_CHARACTERS = 14_000_000;
const ADMITTED_MODES = new Set(['040000', '100644', '100755']);

/** A context document that an agent changed, as the cloud knows it. */
export interface DocumentChange {
  path: string;
  id?: string;
  revision?: number;
  title?: string;
}
type StudyReceipt = ContextSaveRequest['studyReceipt'];

interface Change {
  path: string;
  oid: string;
  bytes: number;
  executable: boolean;
  document?: DocumentChange;
}

/** A file that no repository takes, and why. */
export interface LeftFile {
  path: string;
  reason: 'link' | 'name' | 'length' | 'size' | 'closed' | 'text' | 'taken';
}

const keptLocally = new Set<string>();

/** Marks a folder whose edits must stay on this computer for as long as the app runs. */
export const retainContextLocally = (dir: string) => {
  keptLocally.add(dir);
};

export function canPublishContext(dir: string): boolean {
  const [fallbacks, key = '', managed, context] = dir.split(/[\\/]/).filter(Boolean).slice(-4);
  const fallback =
    fallbacks === 'fallbacks' &&
    /^[0-9a-f]{64}$/.test(key) &&
    managed === '.trellane' &&
    context === 'context';
  return !fallback && !keptLocally.has(dir);
}

/**
 * Saves every changed file of a working copy to its cloud repository and answers how many there were. Where
 * somebody else saved first, both are joined once and the rest is saved on top. Of the files that no repository takes
 * only `tellLeft` hears.
 */
export async function saveContextRepository(
  dir: string,
  endpoint: string,
  api: RepositoryApi,
  documentChanges: readonly DocumentChange[],
  studyReceipt?: StudyReceipt,
  tellLeft?: (files: readonly LeftFile[]) => void,
): Promise<number> {
  if (!canPublishContext(dir)) return 0;
  try {
    return await saveContextDelta(dir, endpoint, api, documentChanges, studyReceipt, tellLeft);
  } catch (error) {
    if (!(error instanceof CloudRequestError) || error.status !== 409) throw error;
    await syncContextRepository(dir, endpoint, api, undefined, undefined, true);
    return saveContextDelta(dir, endpoint, api, [], studyReceipt, tellLeft);
  }
}

/** One attempt to save, without an answer to a conflict. */
export async function saveContextDelta(
  dir: string,
  endpoint: string,
  api: RepositoryApi,
  documentChanges: readonly DocumentChange[],
  studyReceipt?: StudyReceipt,
  tellLeft?: (files: readonly LeftFile[]) => void,
): Promise<number> {
  await linksOf(dir);
  await openRepository(dir);
  const base = await savedBase(dir);
  const { changes, left } = await changesSince(dir, base, documentChanges);
  tellLeft?.(left);

  let expectedHead = base;
  for (const batch of batches(changes))
    expectedHead = await saveBatch(dir, endpoint, api, {
      expectedHead,
      operationId: randomUUID(),
      message: 'Save context from conversation',
      ...(studyReceipt && { studyReceipt }),
      files: await Promise.all(batch.map((change) => savedFile(dir, change))),
    });
  if (changes.length) await syncContextRepository(dir, endpoint, api, undefined, undefined, true);
  return changes.length;
}

/** What an agent commits itself is an edit like any other, so the cloud's newest known commit counts. */
async function savedBase(dir: string) {
  const known = await cloudCommitOf(dir);
  const usable = known && (await listCommit(dir, known).catch(() => undefined));
  return usable ? known : headOf(dir);
}

/** What no repository takes stays on this computer, and holds nothing else up. */
export const leftFiles = async (dir: string): Promise<LeftFile[]> =>
  (await changesSince(dir, await savedBase(dir), [])).left;

/** What differs from the newest version that came from the cloud; nothing where none has come yet. */
export async function editedFiles(dir: string): Promise<string[] | undefined> {
  const base = await savedBase(dir);
  if (!base) return undefined;
  const { changes, left } = await changesSince(dir, base, []);
  return [...changes, ...left].map(({ path }) => path);
}

async function changesSince(
  dir: string,
  base: string | null,
  documentChanges: readonly DocumentChange[],
): Promise<{ changes: Change[]; left: LeftFile[] }> {
  const baseline = await listCommit(dir, base);
  if (!baseline.entries.every(({ name, mode }) => safeName(name) && ADMITTED_MODES.has(mode)))
    throw new Error('The local context baseline is invalid; files were preserved.');
  const documents = new Map(documentChanges.map((document) => [document.path, document]));
  const own = ownPath(dir, baseline);
  const enter = async (path: string, name: string, folder: boolean) => {
    if (!(await own(path, name, folder))) return false;
    if (safeName(name)) return true;
    left.push({ path, reason: 'name' });
    return false;
  };

  const changes: Change[] = [];
  const left: LeftFile[] = [];
  const take = createTakenNames(baseline.files.keys());
  for await (const path of walkFiles(dir, enter)) {
    const state = await lstat(join(dir, path));
    if (!state.isFile() || state.nlink !== 1) {
      left.push({ path, reason: 'link' });
      continue;
    }
    if (state.size > MAX_FILE_BYTES) {
      left.push({ path, reason: 'size' });
      continue;
    }
    const data = await readFile(join(dir, path)).catch((error) => {
      if (isClosed(error)) return undefined;
      throw error;
    });
    if (!data) {
      left.push({ path, reason: 'closed' });
      continue;
    }
    const known = baseline.files.get(path);
    const file = { oid: blobId(data), executable: isExecutable(state.mode, known) };
    const document = documents.get(path);
    // An unchanged file has news only for a document that the cloud already knows.
    if (!document?.id && sameFile(file, known)) continue;
    if (!known && !fitsDisks(path)) {
      left.push({ path, reason: 'length' });
      continue;
    }
    if (safeContextPath(path) && readableText(data) === undefined)
      left.push({ path, reason: 'text' });
    // A document that has moved makes room for itself.
    else if (!known && !document?.id && !take(path)) left.push({ path, reason: 'taken' });
    else changes.push({ path, ...file, bytes: state.size, document });
  }
  return { changes, left };
}

function* batches(changes: readonly Change[]): Generator<Change[]> {
  let batch: Change[] = [];
  let characters = 0;
  for (const change of changes) {
    const size = Math.ceil(change.bytes / 3) * 4;
    if (batch.length === MAX_FILES_PER_SAVE || characters + size >= MOST_BATCH_CHARACTERS) {
      yield batch;
      batch = [];
      characters = 0;
    }
    batch.push(change);
    characters += size;
  }
  if (batch.length) yield batch;
}

async function savedFile(dir: string, { path, oid, executable, document }: Change) {
  const data = await readFile(join(dir, path));
  if (blobId(data) !== oid)
    throw new Error('A context file changed during saving; local files were preserved.');
  return {
    path,
    executable,
    ...(document?.id && { id: document.id, revision: document.revision }),
    ...(document?.title && { title: document.title }),
    data: data.toString('base64'),
  };
}

/** Sends one batch; a receipt beside the working copy holds it whole until the cloud has answered. */
async function saveBatch(
  dir: string,
  endpoint: string,
  api: RepositoryApi,
  request: ContextSaveRequest,
): Promise<string> {
  const { operationId } = request;
  const receipt = join(dirname(dir), `context-save-${operationId}.json`);
  const line = (value: unknown) => `${JSON.stringify(value)}\n`;
  await writeFile(receipt, line({ state: 'pending', ...request }), { flag: 'wx', mode: 0o600 });
  const { head } = await ask(api, repositoryRequestsAt(endpoint).save, { body: request });
  const paths = request.files.map(({ path }) => path);
  await atomicFile(receipt, line({ state: 'saved', operationId, head, paths }));
  return head;
}
