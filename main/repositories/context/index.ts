export { absentFiles, bringFiles, removeEmptyFolders } from './checkout.ts';
export { downloadHistory, type RepositoryApi } from './download.ts';
export { gitLibrary } from './git-library.ts';
export { joinedContent } from './joined-file.ts';
export { leftFilesMessages, nameLeftFiles } from './left-files.ts';
export {
  type DocumentChange,
  editedFiles,
  type LeftFile,
  movedDocuments,
  unsavedIn,
} from './local-changes.ts';
export { localFile, ownPath, walkFiles } from './local-files.ts';
export { leadsAway, linksOf, plainContextTree } from './plain-tree.ts';
export {
  formerVersion,
  keepLineEnds,
  listCommit,
  newestKnown,
  readBlob,
  sameFile,
} from './repository.ts';
export { canPublishContext, retainContextLocally, saveContextRepository } from './save.ts';
export {
  editsSince,
  type OnSetAside,
  othersFolder,
  type SetAsideEdits,
  takeOut,
} from './set-aside.ts';
export { syncContextRepository } from './sync.ts';
