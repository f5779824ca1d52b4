export { accessPageOf, repositoryAccessPages } from './access-page.ts';
export { beginGitHubConnection, gitHubPages } from './authorize.ts';
export { branchesOf, saveBranches } from './branches.ts';
export {
  commitFiles,
  contentsOf,
  entriesAt,
  filesAt,
  headOf,
  isOrdinary,
  type StoredFile,
} from './contents.ts';
export { gitHubServer } from './git-server.ts';
export {
  createGitHubRepository,
  gitHubAccess,
  prepareRepositoryFolder,
  reachableRepositories,
  repositoryFolder,
  repositoryNamed,
  type Store,
} from './repositories.ts';
export { websiteSourceProxy } from './source-proxy.ts';
export { rememberAccess } from './verified-access.ts';
export {
  bindRepository,
  boundRepository,
  gitHubConnection,
  gitHubLogin,
  searchSource,
  suggestedRepository,
  websiteSource,
} from './website-source.ts';
