import { chmod, readFile, realpath, rename } from 'node:fs/promises';
import { isAbsolute, join, relative } from 'node:path';
import { parsedJson } from '../../../shared/parsed.ts';
import { isFinderFile, standingAt } from '../../base/files/index.ts';
import { type CopyScope, type SiteCopyReceipt, sameScope, siteCopyReceipt } from './copy.ts';
import { entriesOf } from './journal.ts';
import { plainDirectory } from './paths.ts';
import { closeFiles, RECEIPT, verifyTree } from './tree.ts';

/** Where the parts of a copy lie in its job's folder. */
export const placesOf = (root: string, jobId: string) => ({
  /** The copy while it is made. */
  staging: join(root, `.partial-${jobId}`),
  working: join(root, `working-${jobId}`),
  backup: join(root, `backup-${jobId}`),
});

export function checkJobId(jobId: string, sentence: string) {
  if (!/^[0-9a-f-]{36}$/.test(jobId)) throw new Error(sentence);
}

/** Reads every byte of a copy and of its backup again. Nobody may use either of them before this has passed. */
export async function verifySiteCopyReceipt(
  receipt: SiteCopyReceipt,
  signal?: AbortSignal,
): Promise<true> {
  const { workingDirectory, backupDirectory, directories } = receipt;
  const isWhole =
    receipt.filesVerified &&
    receipt.databaseVerified &&
    receipt.backupVerified &&
    receipt.files.length &&
    receipt.files.every(({ path }) => path.startsWith('website/')) &&
    receipt.database.path === 'database.sql';
  if (!isWhole) throw new Error('The complete copy manifest is absent.');
  if (!(await areApart(workingDirectory, backupDirectory)))
    throw new Error('An independent backup is absent.');
  const entries = entriesOf(receipt);
  await verifyTree(workingDirectory, entries, directories, signal);
  await verifyTree(backupDirectory, entries, directories, signal);
  if (!hasEvidence(receipt)) throw new Error('Database verification evidence is absent.');
  const saved = parsedJson(await readFile(join(backupDirectory, RECEIPT), 'utf8'));
  if (JSON.stringify(saved) !== JSON.stringify(receipt))
    throw new Error('The saved backup receipt does not match this site.');
  return true;
}

const hasEvidence = ({ databaseVerification, backupVerification }: SiteCopyReceipt) =>
  Boolean(databaseVerification.trim() && backupVerification.trim());

async function areApart(working: string, backup: string) {
  if (!isAbsolute(working) || !isAbsolute(backup)) return false;
  const [one, other] = await Promise.all([realpath(working), realpath(backup)]);
  return relative(one, other).startsWith('..') && relative(other, one).startsWith('..');
}

/**
 * The receipt of a complete copy, verified anew; nothing where there is none. A copy whose two receipts stand
 * but that a crash has kept from its place is complete, too: with `allowPublication` it is put there.
 */
export async function readCompletedSiteCopy(
  root: string,
  jobId: string,
  scope: CopyScope,
  allowPublication = false,
  signal?: AbortSignal,
): Promise<SiteCopyReceipt | undefined> {
  if (!isAbsolute(root)) throw new Error(NO_LOCATION);
  checkJobId(jobId, NO_LOCATION);
  const { staging, working, backup } = placesOf(root, jobId);
  const isPublished = (await standingAt(working)) !== undefined;
  const folder = isPublished ? working : staging;
  const file = join(folder, RECEIPT);
  const found = await standingAt(file);
  if (!found) return undefined;
  if (!found.isFile() || found.nlink !== 1)
    throw new Error('The completed copy receipt is not a plain file.');
  await plainDirectory(folder);
  const text = await readFile(file, 'utf8');
  const { data: receipt } = siteCopyReceipt.safeParse(parsedJson(text));
  if (
    receipt?.jobId !== jobId ||
    !sameScope(receipt.scope, scope) ||
    receipt.workingDirectory !== working ||
    receipt.backupDirectory !== backup ||
    !hasEvidence(receipt)
  )
    throw new Error('The completed copy belongs to another source or destination.');

  if (!isPublished) {
    if (!allowPublication) return undefined;
    // A crash between the two receipts: the backup is not proven, and is made anew.
    if ((await textAt(join(backup, RECEIPT))) !== text) return undefined;
    const entries = entriesOf(receipt);
    await verifyTree(staging, entries, receipt.directories, signal);
    await verifyTree(backup, entries, receipt.directories, signal);
    await publish(root, receipt);
  }
  await verifySiteCopyReceipt(receipt, signal);
  return receipt;
}

const NO_LOCATION = 'Invalid copy job location.';

async function textAt(file: string) {
  return (await standingAt(file))?.isFile() ? readFile(file, 'utf8') : undefined;
}

/** Closes the backup against changes, and puts the copy in its place. */
export async function publish(root: string, receipt: SiteCopyReceipt) {
  const { staging, working, backup } = placesOf(root, receipt.jobId);
  const entries = entriesOf(receipt).filter(({ path }) => !isFinderFile(path));
  await closeFiles(entries.map(({ path }) => join(backup, path)));
  await chmod(backup, 0o500);
  await rename(staging, working);
}
