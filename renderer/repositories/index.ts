export { tellDocumentsChanged } from './access.ts';
export { ContextMarkdown } from './context-markdown.tsx';
export { ContextSurface } from './context-surface.tsx';
export { WorkbenchInspector } from './inspector.tsx';
export { ProjectTree } from './project-tree.tsx';
