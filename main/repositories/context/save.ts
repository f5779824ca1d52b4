import { randomUUID } from 'node:crypto';
import { readFile, rm, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import {
  type ContextSaveRequest,
  MAX_FILES_PER_SAVE,
  REPOSITORY_FULL,
  repositoryRequestsAt,
  SAVED_FROM_CONVERSATION,
} from '../../../shared/cloud/index.ts';
import { blobId } from '../../../shared/git/index.ts';
import { CloudRequestError } from '../../base/errors/index.ts';
import { atomicFile } from '../../base/files/index.ts';
import { ask } from '../../cloud/call/index.ts';
import type { RepositoryApi } from './download.ts';
import {
  type Change,
  changesSince,
  type DocumentChange,
  type LeftFile,
  savedBase,
} from './local-changes.ts';
import { linksOf } from './plain-tree.ts';
import { listCommit, openRepository } from './repository.ts';
import { type OnSetAside, putBack } from './set-aside.ts';
import { finishRecovery, syncContextRepository } from './sync.ts';

const MOST_BATCH_CHARACTERS = 14_000_000;

type StudyReceipt = ContextSaveRequest['studyReceipt'];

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

/** What people should hear of a save. */
export interface SaveListener {
  /** Files that no repository takes; they stay as they are. */
  left?: (files: readonly LeftFile[]) => void;
  setAside?: OnSetAside;
}

/** So often others may save first, one after another. */
const MOST_TRIES = 5;

/**
 * Saves every changed file of a working copy to its cloud repository and answers how many there were. Where
 * somebody else saved first, both are joined and the rest is saved on top, moved documents as moved ones.
 */
export async function saveContextRepository(
  dir: string,
  endpoint: string,
  api: RepositoryApi,
  documentChanges: readonly DocumentChange[],
  studyReceipt?: StudyReceipt,
  listener: SaveListener = {},
): Promise<number> {
  if (!canPublishContext(dir)) return 0;
  let documents = documentChanges;
  const changed: DocumentChange[] = [];
  for (let tries = 1; ; tries++)
    try {
      const saved = await saveContextDelta(dir, endpoint, api, documents, studyReceipt, listener);
      if (changed.length)
        listener.setAside?.({
          repository: endpoint,
          folder: dir,
          paths: changed.map(({ path }) => path),
          refusal: MOVED_AND_CHANGED,
          isSaved: true,
        });
      return saved;
    } catch (error) {
      const isBehind = error instanceof CloudRequestError && error.status === 409;
      if (!isBehind || tries === MOST_TRIES) throw error;
      const base = await savedBase(dir);
      await syncContextRepository(dir, endpoint, api, { onSetAside: listener.setAside });
      const newest = await savedBase(dir);
      // Nobody was faster: what is refused again is refused for another reason.
      if (tries > 1 && newest === base) throw error;
      const [before, after] = [await listCommit(dir, base), await listCommit(dir, newest)];
      // What others had moved before lay at its new place already.
      const moved = documents.filter(({ from }) => from !== undefined && before.files.has(from));
      const isChanged = ({ from = '' }: DocumentChange) =>
        before.files.get(from)?.oid !== after.files.get(from)?.oid;
      changed.push(...moved.filter(isChanged));
      documents = moved.filter((document) => !isChanged(document));
    }
}

const MOVED_AND_CHANGED =
  'An agent moved this document while somebody changed it. Both are in Trellane now: the changed one at its old place, this one at the new.';

/** One attempt to save, without an answer to a conflict. */
export async function saveContextDelta(
  dir: string,
  endpoint: string,
  api: RepositoryApi,
  documentChanges: readonly DocumentChange[],
  studyReceipt?: StudyReceipt,
  listener: SaveListener = {},
): Promise<number> {
  await finishRecovery(dir, endpoint, listener.setAside);
  await linksOf(dir);
  await openRepository(dir);
  const base = await savedBase(dir);
  const { changes, left, moved } = await changesSince(dir, base, documentChanges);
  // Where the cloud knows no move, the file is back at its old place, too.
  const back = moved.filter(({ path }) => !documentChanges.some((one) => one.path === path));
  listener.left?.([
    ...left,
    ...back.map(({ from }) => ({ path: from, reason: 'deleted' }) as const),
  ]);

  let expectedHead = base;
  let refused = 0;
  const save = async (part: readonly Change[]): Promise<void> => {
    try {
      expectedHead = await saveBatch(dir, endpoint, api, {
        expectedHead,
        operationId: randomUUID(),
        message: SAVED_FROM_CONVERSATION,
        ...(studyReceipt && { studyReceipt }),
        files: await Promise.all(part.map((change) => savedFile(dir, change))),
      });
    } catch (error) {
      if (!isRefusedContent(error)) throw error;
      const half = Math.ceil(part.length / 2);
      if (part.length > 1 && !isSkills(endpoint)) {
        await save(part.slice(0, half));
        return save(part.slice(half));
      }
      refused += part.length;
      const paths = part.map(({ path }) => path);
      const folder = isSkills(endpoint) ? await putBack(dir, base, paths) : dir;
      listener.setAside?.({ repository: endpoint, folder, paths, refusal: error.message });
    }
  };
  for (const unit of isSkills(endpoint) ? packagesOf(changes) : [changes])
    for (const batch of batches(unit)) await save(batch);
  if (changes.length > refused)
    await syncContextRepository(dir, endpoint, api, { onSetAside: listener.setAside });
  return changes.length - refused;
}

const isSkills = (endpoint: string) => endpoint.endsWith('/skills');

/** The service refuses what a save holds, and not the save itself. */
const isRefusedContent = (error: unknown): error is CloudRequestError =>
  error instanceof CloudRequestError &&
  [400, 413].includes(error.status) &&
  error.code !== REPOSITORY_FULL;

/** A skill is refused as a whole, and must not hold up the others. */
function packagesOf(changes: readonly Change[]): Iterable<Change[]> {
  const packages = new Map<string, Change[]>();
  for (const change of changes) {
    const [folder = ''] = change.path.split('/');
    packages.set(folder, [...(packages.get(folder) ?? []), change]);
  }
  return packages.values();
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

/** Sends one batch; a receipt beside the working copy holds it whole until the cloud has answered or refused it. */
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
  const { head } = await ask(api, repositoryRequestsAt(endpoint).save, { body: request }).catch(
    async (error) => {
      // The working copy still has everything.
      await rm(receipt, { force: true });
      throw error;
    },
  );
  const paths = request.files.map(({ path }) => path);
  await atomicFile(receipt, line({ state: 'saved', operationId, head, paths }));
  return head;
}
