export { CreateWebsiteRepository, RepositorySuggestion } from './create-repository.tsx';
export { noRepositoriesNote } from './repository-chooser.tsx';
export { RepositoryExplorer } from './repository-explorer.tsx';
