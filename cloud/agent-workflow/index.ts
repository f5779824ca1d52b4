export { assertAsked } from './asked.ts';
export { settleChat } from './settle.ts';
export { useWorkflowTool } from './tool.ts';
