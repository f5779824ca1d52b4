export type { PaneCommands } from './commands.ts';
export { focusSurface } from './focus-surface.ts';
export { WorkbenchPanes } from './panes.tsx';
export { ResizeHandle } from './resize-handle.tsx';
export type { EmbeddedChat } from './surfaces.tsx';
export { surfaceId, triggerId } from './tab-label.ts';
