import { chmod, mkdtemp, readdir, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { copyNotes } from '../../../shared/cloud/index.ts';
import { standingAt } from '../../base/files/index.ts';
import type { CopyOrder, CopyScope, CopySnapshotSource, SiteCopyReceipt } from './copy.ts';
import { entriesOf, type JournalWriter, placeFile } from './journal.ts';
import type { Progress } from './progress.ts';
import { placesOf, publish } from './receipt.ts';
import { copyTree, RECEIPT, removeTree, verifyTree } from './tree.ts';

interface Proof {
  root: string;
  jobId: string;
  scope: CopyScope;
  writer: JournalWriter;
  progress: Progress;
  source: Pick<CopySnapshotSource, 'capturedAt' | 'notes' | 'tables'>;
  verifyDatabase: CopyOrder['verifyDatabase'];
  signal: AbortSignal;
}

/** What the check does one after another: it reads three times all files, copies them twice and restores two exports. */
const PARTS = 7;

/** Shows that everything has arrived and can be restored, from the copy and once more from its backup. */
export async function proveCopy(proof: Proof, checkRevision: () => Promise<void>) {
  const { root, jobId, scope, writer, progress, source, signal } = proof;
  const { staging, working, backup } = placesOf(root, jobId);
  const { files, directories, database } = writer.journal;
  if (!database) throw new Error('The database export was empty.');
  const { nextPart, onFile } = progress.checking(PARTS, files.length + 1);
  const verify = async (folder: string) => {
    await verifyTree(folder, entriesOf(writer.journal), directories, signal, onFile);
    nextPart();
  };
  const copyTo = async (from: string, to: string) => {
    await copyTree(from, to, signal, onFile);
    nextPart();
  };

  await writer.save({ phase: 'verifying-copy' });
  progress.change({ phase: 'verifying-copy' });
  await checkRevision();
  await verify(staging);
  const databaseVerification = await restore(proof, staging);
  nextPart();
  if (!databaseVerification) throw new Error('The database import check returned no evidence.');

  await writer.save({ phase: 'saving-backup' });
  progress.change({ phase: 'saving-backup' });
  await copyTo(staging, backup);
  await verify(backup);
  const restoring = await mkdtemp(join(root, restorePrefix(jobId)));
  const copy = join(restoring, 'copy');
  await copyTo(backup, copy);
  await verify(copy);
  const backupVerification = await restore(proof, copy);
  if (!backupVerification) throw new Error('The backup restore check returned no evidence.');
  await removeTree(restoring);

  const receipt: SiteCopyReceipt = {
    jobId,
    scope,
    capturedAt: source.capturedAt,
    workingDirectory: working,
    backupDirectory: backup,
    files,
    ...(directories && { directories }),
    ...copyNotes.parse(source.notes ?? {}),
    database,
    databaseVerification,
    backupVerification,
    filesVerified: true,
    databaseVerified: true,
    backupVerified: true,
  };
  const text = JSON.stringify(receipt);
  await placeFile(staging, RECEIPT, text);
  await writeFile(join(backup, RECEIPT), text, { flag: 'wx', mode: 0o400 });
  await publish(root, receipt);
  return receipt;
}

async function restore({ verifyDatabase, source, signal }: Proof, folder: string) {
  const evidence = await verifyDatabase(join(folder, 'database.sql'), signal, source.tables);
  return evidence.trim() && evidence;
}

const restorePrefix = (jobId: string) => `.restore-${jobId}-`;

/** Removes what a failure or a crash has left of a proof. The copy in the staging folder goes on without it. */
export async function removeUnproven(root: string, jobId: string) {
  const { staging, working, backup } = placesOf(root, jobId);
  for (const name of await readdir(root))
    if (name.startsWith(restorePrefix(jobId))) await removeFolder(join(root, name));
  // A copy that has its place, or a backup that somebody has kept alone, is no leftover.
  if ((await standingAt(working)) || !(await standingAt(staging))) return;
  if (await standingAt(backup)) await removeFolder(backup);
  await rm(join(staging, RECEIPT), { force: true });
}

/** Removes a folder of ours, also a backup, which is closed against changes. */
export async function removeFolder(folder: string) {
  await chmod(folder, 0o700);
  await rm(folder, { recursive: true });
}
