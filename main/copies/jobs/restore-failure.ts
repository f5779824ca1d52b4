/*
 * Carries the reason of a failed database restore as a small record and turns it into sentences
 * for people. A record from outside first passes a schema that keeps its sound members and drops
 * the others. Two sets of sentences then draw on it: one with advice for people who hold the
 * downloaded files, one for people whose website the service exported. Both look at a cut-off
 * export first, then at missing tables, then at a timeout, and only then at the stage.
 */
import { z } from 'zod';
import { DATABASE_RESTORE_STAGES, type DatabaseRestoreFailure } from './copy.ts';

/** The restore of an export has failed. What went wrong travels in the record alone. */
export class CopyDatabaseError extends Error {
  readonly failure: DatabaseRestoreFailure;

  constructor(failure: DatabaseRestoreFailure) {
    // The message is the same for every failure, so a log of it shows nothing of the record.
    super('The isolated database restore did not pass. Downloads are preserved.');
    this.failure = failure;
  }
}

/**
 * A bad optional member counts as absent instead of spoiling the whole record: an `exitCode` of
 * 300 is dropped while the stage stays.
 */
const orAbsent = <Value>(schema: z.ZodType<Value>) => schema.optional().catch(undefined);
/**
 * `stage` has no such fallback, so an unknown one fails the parse. Members not named here, such as
 * free text, are stripped by `z.object`.
 */
const failureRecord = z.object({
  stage: z.enum(DATABASE_RESTORE_STAGES),
  reason: orAbsent(z.enum(['timeout', 'cut-off'])),
  exitCode: orAbsent(z.int().min(0).max(255)),
  databaseCode: orAbsent(z.int().min(1000).max(99_999)),
  missing: orAbsent(
    z.object({ tables: z.int().min(1), examples: z.array(z.string().max(64)).min(1).max(10) }),
  ),
});

/** What is sound of a failure record from outside; nothing where its stage is unknown. */
export function databaseRestoreFailure(value: unknown): DatabaseRestoreFailure | undefined {
  const { data } = failureRecord.safeParse(value);
  if (!data) return undefined;
  // Leaves out members without a value, so that the record has no keys that hold undefined.
  const known = Object.entries(data).filter(([, member]) => member !== undefined);
  return Object.fromEntries(known) as unknown as DatabaseRestoreFailure;
}

/** What a person can do about a failed restore. */
export function databaseRestoreRecovery(failure: DatabaseRestoreFailure): string {
  const { stage, databaseCode } = failure;
  // With stage `import` and code 1064 the sentence begins "Database restore failed at import
  // (database code 1064)."
  const code = databaseCode === undefined ? '' : ` (database code ${databaseCode})`;
  return `Database restore failed at ${stage}${code}. ${adviceOn(failure)} Downloaded files and the database export are preserved.`;
}

/** The same for people whose website the service has exported: they have no part in that, and nothing is kept of it. */
export function databaseRestoreFault({
  stage,
  reason,
  databaseCode,
  missing,
}: DatabaseRestoreFailure): string {
  // The order decides when several members are set: a cut-off export that also lacks tables is
  // reported as cut off.
  if (reason === 'cut-off') return 'The export of the website’s database was cut off.';
  if (missing) return `The export of the website’s database lacks tables: ${namesOf(missing)}.`;
  if (reason === 'timeout') return 'This computer could not check the website’s database in time.';
  // A stage outside these four is told as a failure to start the program, and its database code
  // isn't mentioned.
  if (!['input', 'import', 'tables', 'check'].includes(stage))
    return 'This computer could not start the program that checks the website’s database.';
  const code = databaseCode === undefined ? stage : `${stage} (database code ${databaseCode})`;
  return `The website’s database could not be restored from its export: ${code}.`;
}

function namesOf({ tables, examples }: NonNullable<DatabaseRestoreFailure['missing']>) {
  // Examples may be fewer than the tables that are missing: 12 tables with 10 examples end in
  // `+2`, and equal numbers add nothing.
  const others = tables - examples.length;
  return (others ? [...examples, `+${others}`] : examples).join(', ');
}

function adviceOn({ stage, reason, databaseCode, missing }: DatabaseRestoreFailure): string {
  // Same precedence as in `databaseRestoreFault`, so both audiences hear of the same cause.
  if (reason === 'cut-off')
    return 'The export ends before its last line. Export the database again into the saved download location.';
  if (missing)
    return `The export lacks tables of the website: ${namesOf(missing)}. Export the database again into the saved download location.`;
  if (reason === 'timeout')
    return 'The local restore exceeded its time limit. Check the local database runtime and available resources, then retry verification using the saved files.';
  switch (stage) {
    case 'input':
      return 'Export the database again into the saved download location.';
    case 'import':
      return databaseCode === 1064
        ? 'Check export compatibility with the local database runtime, then retry verification using the saved files.'
        : 'Check the local database runtime and the reported database code, if present, then retry verification using the saved files.';
    case 'tables':
    case 'check':
      return 'Check that the export contains the complete website database, then retry verification.';
    default:
      return 'Check the local database runtime and available disk space, then retry verification.';
  }
}
