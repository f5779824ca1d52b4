import { mkdir, readdir, realpath, statfs } from 'node:fs/promises';
import { join } from 'node:path';
import { z } from 'zod';
import { standingAt } from '../../base/files/index.ts';
import { type CopyEntry, verifySiteCopyReceipt } from '../../copies/jobs/index.ts';
import {
  boundedJson,
  LocalPreparationError,
  type LocalPreparationResult,
  plainPreparationDirectory,
  preparedFolder,
} from '../app/index.ts';
import { journalFile } from './configuration-journal.ts';
import { copyFile, type Destination, endInterruptedCopy, placeOf } from './copied-file.ts';
import { checkLeave } from './leave.ts';
import { newFile } from './new-file.ts';
import { preparedFileDigest } from './plain-file.ts';
import { ownFolder, type PreparationStep, verifiedCopy } from './step.ts';

const MARKER = '.trellane-preparation.json';
const LEFT_OUT = [MARKER, '.git', '.env', 'wp-config.php', '.DS_Store'];
const REQUIRED = ['index.php', 'wp-settings.php', 'wp-includes/version.php'];
const SPARE_BYTES = 64 * 1024 * 1024;
const ADMISSION_MILLISECONDS = 1000;

const NOTE =
  'Website files are prepared in a separate unserved folder inside this Local site. Production configuration and Git metadata were excluded. The original downloads, backup and served Local folder are preserved. Source placement, local configuration, URL rewriting, isolation and runtime checks remain required.';

/** Which copy lies where. It is compared as text, so its members keep their order. */
const identity = z.strictObject({ jobId: z.string(), revision: z.string(), target: z.string() });

const readOwner = async (file: string) =>
  JSON.stringify(identity.parse(await boundedJson(file, 16_384)));

const filesIntent = (records: string) => join(records, 'files/intent.json');

const SEPARATE = 'For a separate copy ask the person, then call local-create with localCopy "new".';

type PreparedFiles = Required<Pick<LocalPreparationResult, 'files'>> & { note: string };

/**
 * Copies the website's files beside the folder that Local serves, without what belongs to the live server alone.
 * Called again, it goes on where it stopped, and replaces nothing.
 */
export async function prepareLocalFiles(step: PreparationStep): Promise<PreparedFiles> {
  const { records, site, signal } = step;
  if (await standingAt(journalFile(records)))
    throw new LocalPreparationError(
      'This copy already has Local configuration. Continue local-configure instead of restoring production files over it.',
    );
  const copy = await verifiedCopy(step);
  const files = copy.files.filter(isKept);
  demandUsualPlaces(files.map(({ path }) => path));
  const app = join(site.path, 'app');
  if ((await realpath(app)) !== app)
    throw new LocalPreparationError('The Local destination is linked.');

  const target = preparedFolder(site.path);
  const journal = join(records, 'files');
  const owner = { jobId: copy.jobId, revision: copy.scope.sourceRevision, target };
  await ownFolder(journal, 'The preparation journal is linked.');
  await claim(target, filesIntent(records), JSON.stringify(owner));

  const destination = { target, pending: join(journal, 'pending.json') };
  await endInterruptedCopy(destination, files);
  await checkSpace(app, destination, files);

  const checkpoint = leaveChecks(step);
  for (const path of copy.directories ?? []) {
    await checkpoint();
    if (isKept({ path })) await plainPreparationDirectory(placeOf(destination, path));
  }
  for (const file of files) {
    await checkpoint();
    const place = placeOf(destination, file.path);
    if (!(await standingAt(place)))
      await copyFile(destination, copy.workingDirectory, file, { signal, checkpoint });
    const { sha256, bytes } = await preparedFileDigest(place, signal);
    if (sha256 !== file.sha256 || bytes !== file.bytes)
      throw new LocalPreparationError(
        'Prepared files contain changes. Reconcile them before continuing; nothing was overwritten.',
      );
  }
  await verifySiteCopyReceipt(copy, signal);
  await checkLeave(step);
  return {
    files: { state: 'prepared', directory: target, count: files.length, bytes: sizeOf(files) },
    note: NOTE,
  };
}

/** A copy runs here only where WordPress and its contents lie where they usually do. */
function demandUsualPlaces(paths: readonly string[]) {
  const known = new Set(paths);
  const isWhole = (folder: string) => REQUIRED.every((path) => known.has(`${folder}/${path}`));
  /** Where something lies instead. */
  const folderOf = (file: RegExp) => paths.flatMap((path) => file.exec(path)?.[1] ?? [])[0];
  if (!isWhole('website')) {
    const folder = folderOf(/^website\/([^/]+)\/wp-settings\.php$/);
    throw new LocalPreparationError(
      folder && isWhole(`website/${folder}`)
        ? `This website has WordPress in its subfolder ${folder}. A copy can run here only where WordPress lies in the website’s own folder.`
        : 'The backup is not a complete WordPress tree.',
    );
  }
  if (folderOf(/^website\/(wp-content)\/themes\/[^/]+\/style\.css$/)) return;
  const contents = folderOf(/^website\/([^/]+)\/themes\/[^/]+\/style\.css$/);
  if (contents)
    throw new LocalPreparationError(
      `This website has its contents in ${contents}. A copy can run here only where they lie in wp-content.`,
    );
}

const isKept = ({ path }: Pick<CopyEntry, 'path'>) =>
  !path.split('/').some((part) => LEFT_OUT.includes(part) || part.startsWith('.env.'));

const sizeOf = (files: readonly CopyEntry[]) => files.reduce((sum, { bytes }) => sum + bytes, 0);

/** Takes the folder for this copy, or makes sure that it has been taken for it. */
async function claim(target: string, intent: string, owner: string) {
  if (await standingAt(intent)) {
    if ((await readOwner(intent)) !== owner)
      throw new LocalPreparationError('The saved files belong to another backup or destination.');
  } else {
    if (await standingAt(target))
      throw new LocalPreparationError(
        `The preparation destination is occupied. Existing files were preserved. ${SEPARATE}`,
      );
    await newFile(intent, owner);
  }

  const marker = join(target, MARKER);
  if (!(await standingAt(target))) await mkdir(target, { mode: 0o700 });
  if ((await realpath(target)) !== target)
    throw new LocalPreparationError('The preparation destination is linked.');
  if (!(await standingAt(marker))) {
    // A crash may have left a part of the marker under the name that it is made by.
    const names = (await readdir(target)).filter((name) => !name.startsWith(MARKER));
    if (names.length) throw notOwned();
    await newFile(marker, owner);
  }
  if ((await readOwner(marker).catch(() => '')) !== owner) throw notOwned();
}

const notOwned = () =>
  new LocalPreparationError(`The preparation folder ownership could not be verified. ${SEPARATE}`);

/** Fails unless the prepared files are those of these records: another profile or account may have prepared the site. */
export async function checkOwned({ records, site }: PreparationStep): Promise<void> {
  const target = preparedFolder(site.path);
  if (!(await standingAt(target)))
    throw new LocalPreparationError('Prepare the website files with local-prepare-files first.');
  const owners = [filesIntent(records), join(target, MARKER)].map(readOwner);
  const [wanted, found] = await Promise.all(owners.map((owner) => owner.catch(() => undefined)));
  if (!wanted || wanted !== found) throw notOwned();
}

async function checkSpace(app: string, destination: Destination, files: readonly CopyEntry[]) {
  const missing: CopyEntry[] = [];
  for (const file of files)
    if (!(await standingAt(placeOf(destination, file.path)))) missing.push(file);
  const { bavail, bsize } = await statfs(app);
  if (bavail * bsize < sizeOf(missing) + SPARE_BYTES)
    throw new LocalPreparationError(
      'There is not enough free space to prepare this separate website copy.',
    );
}

/** Between files the right to go on is asked for once a second. */
function leaveChecks({ signal, admit }: PreparationStep) {
  let last = Number.NEGATIVE_INFINITY;
  return async () => {
    signal.throwIfAborted();
    if (performance.now() - last < ADMISSION_MILLISECONDS) return;
    await admit();
    last = performance.now();
    signal.throwIfAborted();
  };
}
