export type { RepositoryApi } from './download.ts';
export { gitLibrary } from './git-library.ts';
export { describeLeftFile, leftFilesMessage, nameLeftFiles } from './left-files.ts';
export { ownPath, walkFiles } from './local-files.ts';
export { leadsAway, linksOf, plainContextTree } from './plain-tree.ts';
export { listCommit, readBlob } from './repository.ts';
export {
  canPublishContext,
  type DocumentChange,
  editedFiles,
  type LeftFile,
  leftFiles,
  retainContextLocally,
  saveContextRepository,
} from './save.ts';
export { syncContextRepository } from './sync.ts';
