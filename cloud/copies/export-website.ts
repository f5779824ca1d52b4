import { statfs } from 'node:fs/promises';
import type { CopyExport, CopyManifest } from '../../shared/cloud/index.ts';
import {
  EXPORT_OPTIONS,
  OTHER_TABLES,
  OWN_ADDRESS,
  TIDY_REPLACED,
  tablesIn,
  UNREAD_ROUTINES,
} from '../../shared/server-lists.ts';
import {
  answerOf,
  byOwner,
  DEMAND_WP_CLI,
  NO_WP_CLI,
  quoted,
  type RunningCommand,
  reasonIn,
  whyNotThere,
} from '../website-server/index.ts';
import { ExportFault } from './fault.ts';
import { emptyFolder, type StoredContent, saveInventory, withFile } from './stored-export.ts';
import type { Run } from './website-files.ts';
import { readPlaces, readWebsite } from './website-places.ts';

export type Progress = Pick<
  CopyExport,
  'phase' | 'filesCopied' | 'bytesCopied' | 'expectedFiles' | 'fileBytes'
>;

const GIB = 1024 ** 3;
const CHECK_EVERY = GIB / 16;

/** The service's own database may lie on the same disk. */
async function demandRoom(folder: string) {
  const { bavail, bsize } = await statfs(folder);
  if (bavail * bsize < GIB)
    throw new ExportFault('Trellane’s service has no room for a copy of this website now.');
}

/** Takes over the files of a website's folder, then its database, into a folder of the service. */
export async function exportWebsite(
  byLogin: Run,
  { from, folder, progress }: { from: string; folder: string; progress: Progress },
): Promise<Omit<CopyManifest, 'jobId' | 'binding'>> {
  // WP-CLI runs what people with this website alone have put there, and links of theirs lead to others.
  const run: Run = ({ command, ...more }) => byLogin({ command: byOwner(command), ...more });
  await emptyFolder(folder);
  let checkedAt = 0;
  async function count(bytes: number) {
    progress.bytesCopied += bytes;
    if (progress.bytesCopied < checkedAt) return;
    checkedAt = progress.bytesCopied + CHECK_EVERY;
    await demandRoom(folder);
  }
  async function* counted(content: AsyncIterable<Buffer>) {
    for await (const chunk of content) {
      await count(chunk.length);
      yield chunk;
    }
  }
  progress.phase = 'copying-files';
  const there = await answerOf(byLogin({ command: 'true' }));
  if (there.exitCode && there.stderr) throw new ExportFault(whyNotThere(from, there.stderr));
  const website = await readPlaces(run);
  const tree = await withFile(folder, 'content', (file) =>
    readWebsite(run, website.places, {
      onMeasured: (size) => Object.assign(progress, size),
      async store(content) {
        if (Buffer.isBuffer(content)) await count(content.length);
        const stored = await file.add(Buffer.isBuffer(content) ? content : counted(content));
        progress.filesCopied++;
        return stored;
      },
      onSecondName({ bytes }) {
        progress.filesCopied++;
        progress.bytesCopied += bytes;
      },
    }),
  );
  const unread = [...tree.unread.keys()];
  const unreadFiles = [...tree.unread.values()].reduce((sum, files) => sum + files, 0);
  progress.phase = 'exporting-database';
  const capturedAt = new Date().toISOString();
  await answerOf(byLogin({ command: TIDY_REPLACED }));
  const others = await readOtherTables(run);
  const before = await readTables(run);
  const database = await withFile(folder, 'database.sql', (file) =>
    readDatabase(run, exportCommand(others), (content) => file.add(counted(content))),
  );
  const after = await readTables(run);
  const unreadRoutines = await readUnreadRoutines(run);
  const address = await readAddress(run);
  // What came or went meanwhile may be in the export or not.
  // A network of websites has tens of thousands of tables.
  const [still, foreign] = [new Set(after), new Set(others)];
  const tables = before.filter((name) => still.has(name) && !foreign.has(name));
  progress.phase = 'verifying-copy';
  return {
    schema: 1,
    capturedAt,
    ...(await saveInventory(folder, tree)),
    links: tree.links,
    ...(unread.length && { unread, unreadFiles }),
    places: tree.places,
    folder: website.folder,
    ...(address && { address }),
    database: { bytes: database.bytes, sha256: database.sha256 },
    tables,
    ...(unreadRoutines.length && { unreadRoutines }),
  };
}

/** No code that a shell or WP-CLI gives. */
const NO_DUMP = 97;

/**
 * The export has to be whole before it is read, so it lies on the server for a moment: where no web server looks, and
 * readable by the account alone. One that a power cut has left behind is removed by the next.
 */
const exportCommand = (others: readonly string[]) => `umask 077
here=$(pwd -P) place=$HOME
case "$place/" in "$here/"*) place=;; esac
[ -w "$place" ] || place=\${TMPDIR:-/tmp}
find "$place" -maxdepth 1 -name '.trellane-export.*' -mmin +1440 -exec rm -rf {} + 2>/dev/null
folder=$(mktemp -d "$place/.trellane-export.XXXXXX") || exit
trap 'rm -rf "$folder"' EXIT
trap 'exit 1' HUP INT TERM PIPE
${EXPORT_OPTIONS}
# shellcheck disable=SC2086 # They are several words.
wp db export "$folder/database.sql" --single-transaction $options ${others.length ? quoted(`--exclude_tables=${others}`) : ''} >&2 || {
  code=$?
  [ "$code" != 127 ] || command -v mysqldump >/dev/null || command -v mariadb-dump >/dev/null || exit ${NO_DUMP}
  exit "$code"
}
cat "$folder/database.sql"`;

async function readDatabase(
  run: Run,
  command: string,
  store: (content: AsyncIterable<Buffer>) => Promise<StoredContent>,
) {
  const { output, ended } = await run({ command });
  const database = await store(output);
  demandDone(await ended, database.bytes > 0);
  return database;
}

/** The second way needs no client of the database, and the first none of the website's code. */
const TABLES = `${DEMAND_WP_CLI}
wp db query 'SHOW TABLES' --skip-column-names --table || wp db tables --all-tables --skip-plugins --skip-themes`;

/** Those of other websites, which are none of its own. */
async function readOtherTables(run: Run): Promise<string[]> {
  const { answer } = await answerOf(run({ command: OTHER_TABLES }));
  return answer.trim().split(',').filter(Boolean);
}

/** The tables of the database as its server names them. */
async function readTables(run: Run): Promise<string[]> {
  const { answer, ...ended } = await answerOf(run({ command: TABLES }));
  const names = tablesIn(answer);
  demandDone(ended, names.length > 0);
  return names;
}

async function readAddress(run: Run): Promise<string | undefined> {
  const { answer } = await answerOf(run({ command: OWN_ADDRESS }));
  return /^https?:\/\/\S{1,2000}$/m.exec(answer)?.[0];
}

/** The functions and procedures that the export lacks, because the website's account may not read one of them. */
async function readUnreadRoutines(run: Run): Promise<string[]> {
  const { answer } = await answerOf(run({ command: UNREAD_ROUTINES }));
  return tablesIn(answer);
}

function demandDone(
  { exitCode, stderr }: Awaited<RunningCommand['ended']>,
  hasAnswered = true,
): void {
  if (exitCode === null) throw new ExportFault('The connection to the website’s server was lost.');
  if (exitCode === NO_WP_CLI)
    throw new ExportFault(
      'The server has no WP-CLI for this account. Ask your host to install it.',
    );
  if (exitCode === NO_DUMP)
    throw new ExportFault(
      'The server has no mysqldump for this account, by which the website’s database is copied. Ask your host to install it.',
    );
  const reason = reasonIn(stderr);
  if (exitCode || !hasAnswered)
    throw new ExportFault(
      reason
        ? `The website’s database could not be exported (${reason}).`
        : 'The website’s database could not be exported.',
    );
}
