export {
  openedGitFolder,
  openRepository,
  type RepositoryPlace,
  rememberTemplate,
  templateTexts,
} from './repositories.ts';
export {
  earlierSave,
  type FileWrite,
  gitFolderOf,
  prepareSave,
  type Repository,
  type RepositoryStore,
  type Save,
  SavedElsewhere,
  SERVICE,
  savedByHand,
  saveFiles,
} from './save.ts';
export { saveOnTop } from './save-on-top.ts';
export { tidyGitFolders } from './tidy.ts';
