export { createContextAvailabilityRequest } from './availability.ts';
export {
  type ContextDocument,
  loadWebsiteDocuments,
  type WorkspaceApi,
} from './documents.ts';
export { type ContextChange, syncWebsiteContext } from './hand-off.ts';
export type { ContextStatus, WorkspaceIdentity } from './layout.ts';
export {
  createWorkspacePreparation,
  type PreparationOptions,
  type WorkspacePreparation,
} from './preparation.ts';
export { studyDocumentHashes } from './study-documents.ts';
export {
  chatProject,
  chatProviderPrompts,
  type ProjectRun,
  websiteProviderContext,
} from './turn-context.ts';
export { type TerminalWebsite, terminalWebsite } from './website.ts';
