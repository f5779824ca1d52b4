export {
  type AppOperation,
  type Asked,
  appOperation,
  operationCatalog,
  runAppOperation,
  SERVICE_OPERATIONS,
} from './app-operations/index.ts';
export { assertAsked } from './asked.ts';
export { settleChat } from './settle.ts';
export { useWorkflowTool } from './tool.ts';
