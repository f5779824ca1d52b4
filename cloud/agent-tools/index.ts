export {
  type AgentRequest,
  type AppOperation,
  appOperation,
  type Outcome,
  operationCatalog,
  runAppOperation,
  SERVICE_OPERATIONS,
} from './app-operations/index.ts';
export { assertAsked } from './asked.ts';
export { type AgentProject, operation, projectSite, projectSites } from './operation.ts';
export { settleReplies } from './settle.ts';
export { PROJECT_OPERATIONS, useWorkflowTool } from './tool.ts';
export { endLostAccess, endPastAccess } from './without-access.ts';
