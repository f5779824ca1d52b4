export { type GitHubAccount, type GitHubAppSettings, saveAccount } from './app/index.ts';
export { branchesOf, saveBranches } from './branches.ts';
export { createGitHub } from './github.ts';
export { type Keeping, missingFolders } from './kept/index.ts';
export { fullName, repositoryNamed } from './names.ts';
export {
  type Change,
  isMovedOn,
  isOrdinary,
  type Move,
  type Repository,
  type StoredFile,
} from './repository.ts';
export type { RepositoryHost } from './repository-host.ts';
export { websiteSourceProxy } from './source-proxy.ts';
export { repositoryToGive, unfamiliarRepository } from './unfamiliar-repository.ts';
export { rememberAccess } from './verified-access.ts';
export {
  bindReached,
  bindRepository,
  boundRepository,
  demandFree,
  gitHubLogin,
  lacksBranch,
  type Store,
  sourceOfWebsite,
  suggestedRepository,
  type WebsiteSource,
  websiteSource,
} from './website-source.ts';
