export { tellDocumentsChanged } from './access.ts';
export { ContextSurface } from './context-surface.tsx';
export { WorkbenchInspector } from './inspector.tsx';
export { ProjectTree } from './project-tree.tsx';
export {
  CreateWebsiteRepository,
  noRepositoriesNote,
  RepositoryExplorer,
  RepositorySuggestion,
} from './website-source/index.ts';
