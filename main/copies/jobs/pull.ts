/*
 * Brings a website snapshot into the staging folder and keeps the journal in step with what has
 * arrived, so that a later run checks those files on disk instead of fetching them again. Control
 * goes from the announced totals through the listed folders and the files, taken in groups, to the
 * database. Files and database report their bytes to the same progress counter, which is why the
 * byte total can be compared only at the end. One folder register serves both the folder list and
 * the file paths. A failure leaves staging and journal as they are for the next run.
 */
import { lstat, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { folded } from '../../../shared/same-names.ts';
import { hasCode } from '../../base/errors/index.ts';
import type { CopyBytes, CopyEntry, CopySnapshotSource, FormerFile } from './copy.ts';
import type { JournalWriter } from './journal.ts';
import { plainLevel, prefixes, safePath } from './paths.ts';
import type { Progress } from './progress.ts';
import { copyFormerFile, forAll, verifyFile, writeAndHash } from './tree.ts';

export const SOURCE_CHANGED =
  'The source changed before copying. Refresh its connection and retry.';

interface Pull {
  source: CopySnapshotSource;
  staging: string;
  writer: JournalWriter;
  progress: Progress;
  signal: AbortSignal;
}

/** Takes from the source what the journal doesn't hold yet: folders, files and the database. */
export async function pullSnapshot(pull: Pull) {
  const { source, writer, progress } = pull;
  const { expectedFiles, expectedBytes } = source;
  // A total that the source doesn't announce stays undefined and is not checked later; NaN, a
  // fraction or a negative number ends the copy before anything is fetched.
  if (![expectedFiles, expectedBytes].every((count) => count === undefined || isCount(count)))
    throw new Error('The source returned an invalid inventory.');
  await writer.save({ state: 'running', expectedFiles, expectedBytes, phase: 'copying-files' });
  progress.change({
    phase: 'copying-files',
    expectedFiles: expectedFiles ?? null,
    expectedBytes: expectedBytes ?? null,
  });
  // Shared by both steps below, so a listed folder `Images` also clashes with a file in `images/`.
  const enterFolder = createFolders(pull.staging);
  if (source.directories) await pullFolders(pull, source.directories, enterFolder);
  await pullFiles(pull, enterFolder);

  await writer.save({ phase: 'exporting-database' });
  progress.change({ phase: 'exporting-database' });
  const database = await pullDatabase(pull);
  // Reused files count their bytes like fetched ones, so the sum also holds for a resumed copy.
  if (expectedBytes !== undefined && progress.bytesCopied !== expectedBytes)
    throw new Error('The source byte inventory was incomplete.');
  if (!database.bytes) throw new Error('The database export was empty.');
}

const isCount = (value: number) => Number.isSafeInteger(value) && value >= 0;

/**
 * Makes folders in the copy as they are needed. Two whose names differ only in their case would become one on
 * many disks, so they are refused everywhere.
 */
function createFolders(staging: string) {
  // From the folded path to the spelling that came first.
  const spellings = new Map<string, string>();
  return async (path: string) => {
    // A folder known in this very spelling has had its parents entered before it, so most files of
    // one folder end here.
    if (spellings.get(folded(path)) === path) return;
    for (const folder of prefixes(path)) {
      const known = spellings.get(folded(folder));
      if (known === folder) continue;
      if (known !== undefined) throw new Error('The source has aliased directory paths.');
      // Example: after `website/Images`, the path `website/images` folds to the same key but finds
      // another spelling, and is refused before a folder is made for it.
      spellings.set(folded(folder), folder);
      await plainLevel(join(staging, folder), true);
    }
  };
}

type EnterFolder = ReturnType<typeof createFolders>;

async function pullFolders(
  { writer, signal }: Pull,
  listed: AsyncIterable<string>,
  enterFolder: EnterFolder,
) {
  const directories = new Set<string>();
  for await (const path of listed) {
    signal.throwIfAborted();
    const folder = `website/${safePath(path)}`;
    // Catches the same spelling twice. `Images` beside `images` passes here and is refused by
    // `enterFolder`.
    if (directories.has(folder)) throw new Error('The source has duplicate directory paths.');
    directories.add(folder);
    await enterFolder(folder);
  }
  // A folder without files can't be derived from the file paths, so the journal has to name it.
  await writer.save({ directories: [...directories] });
}

interface ListedFile {
  path: string;
  bytes: CopyBytes;
  sha256: string | undefined;
  former: FormerFile | undefined;
  /** What an earlier run has copied already. */
  known?: CopyEntry;
}

/** Files that are here whole are written a group at a time; it has at most so many files, or a little more bytes. */
const GROUP = { files: 64, bytes: 4 * 1024 * 1024 };

async function pullFiles(pull: Pull, enterFolder: EnterFolder) {
  const { source, writer, signal } = pull;
  // Keyed by folded name, as `seen` is, so both look up a file in the same way.
  const held = new Map(writer.journal.files.map((entry) => [folded(entry.path), entry]));
  const seen = new Set<string>();
  let group: ListedFile[] = [];
  let bytesInGroup = 0;
  async function write() {
    const files = group;
    // The group is emptied before the wait, and `files` keeps the old list for the work.
    [group, bytesInGroup] = [[], 0];
    await pullGroup(pull, files);
  }
  for await (const { path, bytes, sha256, former } of source.files) {
    signal.throwIfAborted();
    const name = `website/${safePath(path)}`;
    const key = folded(name);
    if (seen.has(key)) throw new Error('The source has duplicate file paths.');
    seen.add(key);
    // The prefix guarantees a slash: `index.php` becomes `website/index.php`, and its folder
    // `website`.
    await enterFolder(name.slice(0, name.lastIndexOf('/')));
    group.push({ path: name, bytes, sha256, former, known: held.get(key) });
    // The source reads a large file only now, and can't go on before it is taken.
    if (!former) bytesInGroup += bytes instanceof Uint8Array ? bytes.length : GROUP.bytes;
    // A streamed file without a former one counts as 4 MiB and so closes its group at once. Files
    // with a former one add no bytes here and are limited by their number alone.
    if (group.length >= GROUP.files || bytesInGroup >= GROUP.bytes) await write();
  }
  await write();
  // By now each listed file has its journal entry. More entries than names means that the source
  // has dropped some: with a, b and c in the journal and only a and b listed, it is 2 against 3.
  if (seen.size !== writer.journal.files.length)
    throw new Error('The resumed snapshot no longer lists the same website files.');
  if (source.expectedFiles !== undefined && seen.size !== source.expectedFiles)
    throw new Error('The source file inventory was incomplete.');
  if (!seen.size) throw new Error('The source returned no website files.');
}

async function pullGroup(pull: Pull, files: ListedFile[]) {
  const { staging, writer, progress, signal } = pull;
  const entries = await forAll(files, async ({ path, bytes, sha256, former, known }) => {
    if (known) {
      // A source that was made anew may be another state of the website.
      if (sha256 && sha256 !== known.sha256) throw new Error(SOURCE_CHANGED);
      await verifyFile(staging, known, signal);
      progress.addBytes(known.bytes);
      return;
    }
    if (former) {
      const entry = { path, bytes: former.bytes, sha256: former.sha256 };
      // False stands for a place that can't be copied as well as for other content; either way the
      // file then comes from the source.
      if (await copyFormerFile(staging, entry, former.place, signal)) {
        progress.addBytes(entry.bytes);
        return entry;
      }
    }
    return pullFile(pull, path, bytes, 'The interrupted copy contains an unsafe file.');
  });
  // Entries come in the order of the list, once the whole group has succeeded. If one file fails,
  // its finished neighbours lie on disk without an entry and are replaced next time. Files that
  // were known answer undefined: they count as progress but are not added twice.
  for (const entry of entries) {
    if (entry) await writer.addFile(entry);
    progress.addFile();
  }
}

async function pullDatabase(pull: Pull): Promise<CopyEntry> {
  const { source, staging, writer, progress, signal } = pull;
  const known = writer.journal.database;
  // A source that gives no hash accepts the database at hand. With another hash the old
  // `database.sql` is replaced through the EEXIST branch of `pullFile`.
  if (known && (source.databaseSha256 ?? known.sha256) === known.sha256) {
    await verifyFile(staging, known, signal);
    progress.addBytes(known.bytes);
    return known;
  }
  const bytes = await source.database(signal);
  const unsafe = 'The interrupted database copy is unsafe.';
  const database = await pullFile(pull, 'database.sql', bytes, unsafe);
  // Saved only after the file is written to its end, so the entry doesn't describe a partial
  // export.
  await writer.save({ database });
  return database;
}

/** Writes a file anew; what an interruption has left of it is no part of the copy. */
async function pullFile(
  { staging, progress, signal }: Pull,
  path: string,
  bytes: CopyBytes,
  unsafe: string,
): Promise<CopyEntry> {
  const target = join(staging, path);
  const write = () => writeAndHash(target, bytes, signal, progress.addBytes);
  // EEXIST comes from opening the target, before a byte is read or counted. So the second `write`
  // can still use the same stream, and progress counts nothing twice.
  const written = await write().catch(async (error) => {
    if (!hasCode(error, 'EEXIST')) throw error;
    // `lstat` doesn't follow links, so a link or a folder of this name is refused rather than
    // removed.
    if (!(await lstat(target)).isFile()) throw new Error(unsafe);
    await rm(target);
    return write();
  });
  return { path, ...written };
}
