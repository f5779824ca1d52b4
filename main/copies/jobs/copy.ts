import { z } from 'zod';
import { type CopyNotes, copyNotes } from '../../../shared/cloud/index.ts';

// What a copy of a website is, on the disk and between the engine and its neighbours. Both the journal and
// the receipt are compared as texts, so the members of every record keep the order in which they stand here.

const text = z.string().min(1);
const count = z.number().int().nonnegative();
const sha256 = z.string().regex(/^[0-9a-f]{64}$/);

/** Which copy this is. Two copies with the same scope are the same copy. */
export const copyScope = z.object({
  accountId: text,
  orgId: text,
  siteId: text,
  environment: text,
  sourceId: text,
  /** Another revision of the source is another copy. */
  sourceRevision: text,
});
export type CopyScope = z.infer<typeof copyScope>;

/** Both must have their members in one order, as everything has that was parsed here. */
export const sameScope = (one: CopyScope, other: CopyScope) =>
  JSON.stringify(one) === JSON.stringify(other);

/** A copied file: "website/" and its path inside the website, or "database.sql". */
export const copyEntry = z.object({ path: text, bytes: count, sha256 });
export type CopyEntry = z.infer<typeof copyEntry>;

export const COPY_PHASES = [
  'checking-access',
  'copying-files',
  'exporting-database',
  'verifying-copy',
  'saving-backup',
] as const;
export type CopyPhase = (typeof COPY_PHASES)[number];

/** Proves a copy and its independent backup. It is worth nothing until `verifySiteCopyReceipt` has passed. */
export const siteCopyReceipt = z.object({
  jobId: text,
  scope: copyScope,
  capturedAt: text,
  workingDirectory: text,
  backupDirectory: text,
  files: z.array(copyEntry),
  directories: z.array(text).optional(),
  ...copyNotes.shape,
  database: copyEntry,
  /** What the restore checks of the copy and of its backup have answered. */
  databaseVerification: text,
  backupVerification: text,
  filesVerified: z.literal(true),
  databaseVerified: z.literal(true),
  backupVerified: z.literal(true),
});
export type SiteCopyReceipt = z.infer<typeof siteCopyReceipt>;

export const DATABASE_RESTORE_STAGES = [
  'input',
  'initialize',
  'start',
  'connect',
  'create',
  'import',
  'tables',
  'check',
] as const;

/** Where a restore of the database has failed; members that are not known are absent. */
export interface DatabaseRestoreFailure {
  stage: (typeof DATABASE_RESTORE_STAGES)[number];
  /** A "cut-off" export lacks its end. */
  reason?: 'timeout' | 'cut-off';
  exitCode?: number;
  /** The database's own number for the error. */
  databaseCode?: number;
  /** Tables that the website has and the export hasn't. */
  missing?: { tables: number; examples: readonly string[] };
}

export interface CopyJobStatus {
  jobId: string;
  /** "cancelled" was stopped on purpose. Both it and "interrupted" go on where they stopped. */
  state: 'running' | 'complete' | 'interrupted' | 'cancelled';
  phase: CopyPhase | 'complete';
  filesCopied: number;
  /** Files and database together. */
  bytesCopied: number;
  expectedFiles: number | null;
  expectedBytes: number | null;
  /** How much of the check is done, from 0 to 1; only while it runs. */
  checked?: number;
  /** Only where a restore check has ended the copy. */
  failure?: DatabaseRestoreFailure;
}

/** Whole, or in chunks that are read only as they are needed. */
export type CopyBytes = Uint8Array | AsyncIterable<Uint8Array>;

/** A file of another copy that should hold the same. */
export interface FormerFile extends Omit<CopyEntry, 'path'> {
  place: string;
}

/** One state of a website, as whoever knows the website offers it. Everything is pulled once, and in this order. */
export interface CopySnapshotSource {
  /** A copy that goes on must get the same one again. */
  snapshotId: string;
  /** Has to be the scope's `sourceRevision`. */
  revision: string;
  /** When the export of the database began: what was written since may be missing. */
  capturedAt: string;
  /** Without the database. */
  expectedFiles?: number;
  /** With the database. */
  expectedBytes?: number;
  /** Paths inside the website. Without them empty folders are lost. */
  directories?: AsyncIterable<string>;
  /** What else is known of the website; the receipt keeps it. */
  notes?: CopyNotes;
  /** The bytes of a file that is here already are never asked for. Its digest, where it is known, has to be the same. */
  files: AsyncIterable<{ path: string; bytes: CopyBytes; sha256?: string; former?: FormerFile }>;
  database(signal: AbortSignal): CopyBytes | Promise<CopyBytes>;
  /** Of the database, where it is known. One that is here already and has another is asked for again. */
  databaseSha256?: string;
  /** What the database has to hold, where the website's server was asked. */
  tables?: readonly string[] | undefined;
  /** Asked once, after the last byte. */
  currentRevision(signal: AbortSignal): Promise<string>;
  close(): Promise<void> | void;
}

/** What a copy needs from its owner. A failure of any of these ends the copy and stays as it is. */
export interface CopyOrder {
  scope: CopyScope;
  openSnapshot(
    previousSnapshotId: string | undefined,
    jobId: string,
    signal: AbortSignal,
  ): Promise<CopySnapshotSource>;
  /** The last word before the first byte: rights and free space. */
  preflight(source: CopySnapshotSource, signal: AbortSignal): Promise<void>;
  /** Restores an export and answers the evidence of it. */
  verifyDatabase(
    sqlPath: string,
    signal: AbortSignal,
    tables: CopySnapshotSource['tables'],
  ): Promise<string>;
  /** Told why a copy has ended unfinished: its record keeps no sentence of it. */
  onFailure?(error: unknown): void;
}

/** The programs that restore an export. */
export interface CopyDatabaseRuntime {
  server: string;
  client: string;
}

/** A restored database while its server still runs. */
export interface RestoredDatabase {
  database: string;
  socket: string;
  /** The folder that everything of this restore lies in, and that goes with it. */
  root: string;
  /** The client's output, one row a line. */
  query(statement: string): Promise<string>;
}

/** A saved copy that this computer serves as a website. */
export interface CopyPreview {
  url: string;
  alive(): boolean;
  /** Resolves when nothing of it is left. */
  stop(): Promise<void>;
}
