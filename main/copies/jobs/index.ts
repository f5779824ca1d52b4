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
export { type KnownCopy, SiteCopyJobs, type SiteCopyJobsOptions } from './jobs.ts';
export type { SiteCopyNative } from './native.ts';
export { verifySiteCopyReceipt } from './receipt.ts';
export {
  CopyDatabaseError,
  databaseRestoreFailure,
  databaseRestoreRecovery,
} from './restore-failure.ts';
export { copySiteSnapshot, type SnapshotCopyRequest } from './snapshot-copy.ts';
export { copyTree, forAll, writeNewFile } from './tree.ts';
