export { RepositoryExplorer } from './repository-explorer.tsx';
