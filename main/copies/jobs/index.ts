export type {
  CopyDatabaseRuntime,
  CopyEntry,
  CopyJobStatus,
  CopyOrder,
  CopyPreview,
  CopyScope,
  CopySnapshotSource,
  DatabaseRestoreFailure,
  RestoredDatabase,
  SiteCopyReceipt,
} from './copy.ts';
export { gapsOf } from './gaps.ts';
export { type KnownCopy, SiteCopyJobs } from './jobs.ts';
export type { SiteCopyNative } from './native.ts';
export { Pace } from './pace.ts';
export { verifySiteCopyReceipt } from './receipt.ts';
export {
  CopyDatabaseError,
  databaseRestoreFailure,
  databaseRestoreFault,
  databaseRestoreRecovery,
} from './restore-failure.ts';
export { copySiteSnapshot } from './snapshot-copy.ts';
export { copyTree, forAll, writeAndHash } from './tree.ts';
