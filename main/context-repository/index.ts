export type { RepositoryApi } from './download.ts';
export { plainContextTree } from './plain-tree.ts';
export {
  type ContextRecoveryRecord,
  type Recovery,
  recoverContextCheckout,
} from './recovery.ts';
export {
  canPublishContext,
  type DocumentChange,
  retainContextLocally,
  saveContextDelta,
  saveContextRepository,
} from './save.ts';
export { syncContextRepository } from './sync.ts';
