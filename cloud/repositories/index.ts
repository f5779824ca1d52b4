export {
  openedGitFolder,
  openRepository,
  type RepositoryPlace,
  templateTexts,
  tidyGitFolders,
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
  saveFiles,
} from './save.ts';
export { saveOnTop } from './save-on-top.ts';
