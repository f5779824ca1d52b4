export { beginGitHubConnection, gitHubPages } from './authorize.ts';
export { gitHubServer } from './git-server.ts';
export { createGitHubRepository, type GitHubRepository, gitHubAccess } from './repositories.ts';
