import { randomUUID } from 'node:crypto';
import { lstat, mkdir, realpath } from 'node:fs/promises';
import { isAbsolute } from 'node:path';
import { standingAt } from '../../base/files/index.ts';
import {
  type CopyJobStatus,
  type CopyOrder,
  type CopyScope,
  type CopySnapshotSource,
  copyScope,
  type SiteCopyReceipt,
} from './copy.ts';
import { createJournalWriter, entriesOf, newJournal, readJournal } from './journal.ts';
import { lockJob } from './lock.ts';
import { plainDirectory } from './paths.ts';
import { createProgress } from './progress.ts';
import { proveCopy, removeUnproven } from './proof.ts';
import { pullSnapshot, SOURCE_CHANGED } from './pull.ts';
import { checkJobId, placesOf, readCompletedSiteCopy } from './receipt.ts';

export interface SnapshotCopyRequest extends CopyOrder {
  /** The private folder of this copy alone. */
  root: string;
  /** Of the copy that goes on; a new one gets its own. */
  jobId?: string;
  signal?: AbortSignal;
  onProgress?: (status: CopyJobStatus) => void;
}

/**
 * Copies a website to this computer and answers the proof of it. An interrupted copy goes on where it stopped,
 * and a complete one is only verified. After a failure everything that has arrived stays.
 */
export async function copySiteSnapshot(request: SnapshotCopyRequest): Promise<SiteCopyReceipt> {
  const { jobId = randomUUID(), signal = new AbortController().signal } = request;
  const scope = copyScope.parse(request.scope);
  const root = await privateFolder(request.root);
  checkJobId(jobId, 'Invalid copy job ID.');
  const unlock = await lockJob(root, jobId);
  try {
    return (
      (await readCompletedSiteCopy(root, jobId, scope, true, signal)) ??
      (await copySiteSnapshotUnlocked({ ...request, scope, root, jobId, signal }))
    );
  } finally {
    await unlock();
  }
}

async function privateFolder(path: string) {
  if (!isAbsolute(path)) throw new Error('The copy root must be an absolute path.');
  await plainDirectory(path, true);
  const root = await realpath(path);
  const { mode, uid } = await lstat(root);
  const isForeign = process.geteuid !== undefined && process.geteuid() !== uid;
  if (mode & 0o077 || isForeign)
    throw new Error('The copy destination must be a private directory owned by this user.');
  return root;
}

/** The copy itself; only one may run for a job at a time. */
async function copySiteSnapshotUnlocked(
  request: SnapshotCopyRequest & { jobId: string; signal: AbortSignal },
): Promise<SiteCopyReceipt> {
  const { root, jobId, scope, signal, verifyDatabase } = request;
  const { staging, working, backup } = placesOf(root, jobId);
  const progress = createProgress(jobId, request.onProgress);
  progress.change({});
  const isResumed = (await standingAt(staging)) !== undefined;
  if ((await standingAt(working)) || (!isResumed && (await standingAt(backup))))
    throw new Error('A copy job already exists at this destination.');
  const journal = isResumed
    ? await readJournal(staging, jobId, scope, signal)
    : newJournal(jobId, scope);
  if (!isResumed) await mkdir(staging, { mode: 0o700 });
  const writer = createJournalWriter(staging, journal);

  let source: CopySnapshotSource | undefined;
  try {
    await removeUnproven(root, jobId);
    signal.throwIfAborted();
    await writer.save();
    const opened = await request.openSnapshot(journal.snapshotId, jobId, signal);
    source = opened;
    const { snapshotId, revision } = opened;
    const isExpected = snapshotId && snapshotId === (journal.snapshotId ?? snapshotId);
    if (!isExpected || revision !== scope.sourceRevision) throw new Error(SOURCE_CHANGED);
    await writer.save({ snapshotId });
    await request.preflight(opened, signal);
    await pullSnapshot({ source: opened, staging, writer, progress, signal });
    const proof = { root, jobId, scope, writer, progress, source: opened, verifyDatabase, signal };
    const receipt = await proveCopy(proof, async () => {
      if ((await opened.currentRevision(signal)) !== revision)
        throw new Error(
          'The source changed during copying. The partial copy was retained for inspection.',
        );
    });
    progress.change({ state: 'complete', phase: 'complete' });
    return receipt;
  } catch (error) {
    await removeUnproven(root, jobId).catch(() => {});
    // On a full disk the former journal stays, which does as well.
    await writer.save({ state: 'interrupted' }).catch(() => {});
    throw error;
  } finally {
    await (async () => source?.close())().catch(() => {});
  }
}

/** What an interrupted copy holds, after every file of it was read again; nothing where none has begun. */
export async function readInterruptedSiteCopy(
  root: string,
  jobId: string,
  scope: CopyScope,
): Promise<CopyJobStatus | undefined> {
  if (!isAbsolute(root)) throw new Error('Invalid copy job location.');
  checkJobId(jobId, 'Invalid copy job location.');
  const { staging } = placesOf(root, jobId);
  if (!(await standingAt(staging))) return undefined;
  const journal = await readJournal(staging, jobId, scope);
  return {
    jobId,
    state: 'interrupted',
    phase: journal.phase,
    filesCopied: journal.files.length,
    bytesCopied: entriesOf(journal).reduce((sum, { bytes }) => sum + bytes, 0),
    expectedFiles: journal.expectedFiles ?? null,
    expectedBytes: journal.expectedBytes ?? null,
  };
}
