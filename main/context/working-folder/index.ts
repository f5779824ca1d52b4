export { createContextAvailabilityRequest } from './availability.ts';
export { loadWebsiteDocuments, type WorkspaceApi } from './documents.ts';
export { backupCommands } from './entry-documents.ts';
export { syncWebsiteContext } from './hand-off.ts';
export { createWorkingFolders, type WorkingFolders } from './preparation.ts';
export { studyDocumentHashes } from './study-documents.ts';
export {
  centralDocument,
  chatProject,
  chatProviderPrompts,
  type GrantedAccess,
  websiteProviderContext,
  whereSkillsLie,
} from './turn-context.ts';
export { terminalWebsite } from './website.ts';
