export type { RepositoryApi } from './download.ts';
export { plainContextTree } from './plain-tree.ts';
export {
  type ContextRecoveryRecord,
  contextRecoveryRecord,
  type Recovery,
  recoverContextCheckout,
} from './recovery.ts';
export {
  canPublishContext,
  type DocumentChange,
  retainContextLocally,
  type StudyReceipt,
  saveContextDelta,
  saveContextRepository,
} from './save.ts';
export { type SyncResult, syncContextRepository } from './sync.ts';
