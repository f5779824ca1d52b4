export { beginGitHubConnection, gitHubPages } from './authorize.ts';
export { commitFiles, contentsOf, filesAt, headOf, textOf } from './contents.ts';
export { gitHubServer } from './git-server.ts';
export {
  createGitHubRepository,
  type GitHubRepository,
  gitHubAccess,
  repositoryFolder,
} from './repositories.ts';
export { boundRepository, gitHubLogin, websiteSource } from './website-source.ts';
