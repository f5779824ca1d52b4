import { randomUUID } from 'node:crypto';
import { realpath, rename, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { standingAt } from '../../base/files/index.ts';
import { LocalPreparationError, type LocalPreparationResult } from '../app/index.ts';
import { codePart } from './database-command.ts';
import { importDatabase } from './database-import.ts';
import {
  type DatabasePlaces,
  databasePlaces,
  readDatabaseIntent,
  readImportFailure,
  readImportRecord,
  socketArgument,
} from './database-records.ts';
import { holdsWebsite, listTables, tablePrefixes } from './database-tables.ts';
import { checkLeave } from './leave.ts';
import { ownFolder, type RuntimeStep, verifiedCopy } from './step.ts';

export type PreparedDatabase = Required<Pick<LocalPreparationResult, 'database'>> & {
  note: string;
};

const imported = (tables: number): PreparedDatabase => ({
  database: { state: 'imported', tables },
  note: 'The verified backup was imported into a separate restricted Local database. Existing databases and files are preserved. File preparation, isolation, URL rewriting and runtime verification remain required.',
});

/**
 * Puts the website's database into a new one of its own, by an account that reaches no other. What stopped on the way
 * is never gone on with: "retry-database" keeps it aside and begins anew.
 */
export async function prepareLocalDatabase(step: RuntimeStep): Promise<PreparedDatabase> {
  const { records, request, site, runtime } = step;
  const places = databasePlaces(records);
  // A crash has left the administrator's password there.
  await rm(places.admin, { force: true });
  const copy = await verifiedCopy(step);
  const identity = {
    jobId: copy.jobId,
    sourceRevision: copy.scope.sourceRevision,
    sqlSha256: copy.database.sha256,
    siteId: site.id,
    socket: socketArgument(runtime),
  };
  if (await standingAt(places.intent)) {
    const saved = await readDatabaseIntent(places);
    if (JSON.stringify(saved.identity) !== JSON.stringify(identity))
      throw new LocalPreparationError(
        'The backup or Local destination changed. The previous import is preserved.',
      );
    if (await standingAt(places.complete)) return confirmImport(step, places, saved.database);
    if (request.action !== 'retry-database') return unfinished(places);
    await setAside(step, places);
  }
  const outcome = await importDatabase(step, places, { copy, identity });
  return typeof outcome === 'number'
    ? imported(outcome)
    : { database: { state: 'attention' }, note: outcome };
}

async function confirmImport(step: RuntimeStep, places: DatabasePlaces, database: string) {
  const { tables, tableNames } = await readImportRecord(places);
  if (!(await standingAt(places.client))?.isFile())
    throw new LocalPreparationError('The private database configuration changed.');
  const found = await listTables(step, places.client, database);
  const [prefix = ''] = tablePrefixes(tableNames);
  if (!holdsWebsite(found, prefix))
    throw new LocalPreparationError('The prepared database changed. Existing data was preserved.');
  return imported(tables);
}

async function unfinished(places: DatabasePlaces): Promise<PreparedDatabase> {
  const failure = (await standingAt(places.failure)) && (await readImportFailure(places));
  const where = failure ? ` at ${failure.stage}${codePart(failure.code)}` : '';
  return {
    database: { state: 'attention' },
    note: `A prior database import is unfinished${where}. Its database and the verified backup are preserved; use local-retry-database with the current setup revision to import into a fresh separate database. The unfinished database is retained. No SQL was replayed.`,
  };
}

async function setAside(step: RuntimeStep, { folder }: DatabasePlaces) {
  await checkLeave(step);
  const linked = 'The saved database attempt is linked or replaced.';
  const attempts = join(step.records, 'database-attempts');
  await ownFolder(attempts, linked);
  if ((await realpath(folder)) !== folder) throw new LocalPreparationError(linked);
  await rename(folder, join(attempts, randomUUID()));
}
