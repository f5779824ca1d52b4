export { AGENTS, agentById } from './definitions.ts';
export { activateAgent, agentCatalog, runAgentOnce, saveAgent } from './instances.ts';
export { assignAgentRuns, runAgent } from './runs.ts';
export { type Former, type Successor, successorOf, takeOverAgent } from './take-over.ts';
