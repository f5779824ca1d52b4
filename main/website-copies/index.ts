export type {
  CopyBytes,
  CopyDatabaseRuntime,
  CopyEntry,
  CopyJobStatus,
  CopyOrder,
  CopyPhase,
  CopyPreview,
  CopyScope,
  CopySnapshotSource,
  DatabaseRestoreFailure,
  RestoredDatabase,
  SiteCopyReceipt,
} from './copy.ts';
export type { KnownCopy, SiteCopyJobs, SiteCopyJobsOptions } from './jobs.ts';
