export type { RepositoryApi } from './download.ts';
export { plainContextTree } from './plain-tree.ts';
export {
  canPublishContext,
  type DocumentChange,
  retainContextLocally,
  saveContextRepository,
} from './save.ts';
export { syncContextRepository } from './sync.ts';
