export { CreateWebsiteRepository, RepositorySuggestion } from './create-repository.tsx';
export { RepositoryExplorer } from './repository-explorer.tsx';
