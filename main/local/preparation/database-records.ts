import { join } from 'node:path';
import { z } from 'zod';
import type { LocalRuntimeEnvironment } from '../app/index.ts';
import { boundedJson } from '../app/index.ts';

/** What an import leaves behind, each written once. */
export const databasePlaces = (records: string) => {
  const folder = join(records, 'database');
  return {
    folder,
    /** Which backup goes into which database. */
    intent: join(folder, 'intent.json'),
    /** The account that may use that database and no other. */
    client: join(folder, 'client.cnf'),
    /** The administrator's; it lasts only as long as an attempt. */
    admin: join(folder, 'admin.cnf'),
    complete: join(folder, 'complete.json'),
    failure: join(folder, 'failure.json'),
  };
};
export type DatabasePlaces = ReturnType<typeof databasePlaces>;

const text = z.string().min(1);

// Identities are compared as texts, so their members keep their order.
const databaseIntent = z.strictObject({
  identity: z.strictObject({
    jobId: text,
    sourceRevision: text,
    sqlSha256: z.string().regex(/^[0-9a-f]{64}$/),
    siteId: text,
    socket: text,
  }),
  /** Also the name of its account. */
  database: z.string().regex(/^trellane[0-9a-f]{24}$/),
});
export type DatabaseIntent = z.infer<typeof databaseIntent>;

const tableName = z.string().regex(/^\w+$/);
const importRecord = z.strictObject({
  tables: z.int().positive(),
  tableNames: z.array(tableName).min(1),
  prefix: tableName.optional(),
});
export type ImportRecord = z.infer<typeof importRecord>;

export const IMPORT_STAGES = ['credentials', 'create', 'import', 'tables', 'check'] as const;
const importFailure = z.strictObject({
  stage: z.enum(IMPORT_STAGES),
  /** The database's own number for the error. */
  code: z.int().min(1000).max(99_999).optional(),
});
export type ImportFailure = z.infer<typeof importFailure>;

export const readDatabaseIntent = async ({ intent }: DatabasePlaces): Promise<DatabaseIntent> =>
  databaseIntent.parse(await boundedJson(intent, 16_384));
export const readImportRecord = async ({ complete }: DatabasePlaces): Promise<ImportRecord> =>
  importRecord.parse(await boundedJson(complete, 262_144));
export const readImportFailure = async ({ failure }: DatabasePlaces): Promise<ImportFailure> =>
  importFailure.parse(await boundedJson(failure, 4096));

/** Where the database server listens, as its client is told it. */
export const socketArgument = ({ mysqlArgs }: LocalRuntimeEnvironment): string => {
  const argument = mysqlArgs.find((one) => one.startsWith('--socket='));
  if (!argument) throw new Error('The database has no socket.');
  return argument;
};
