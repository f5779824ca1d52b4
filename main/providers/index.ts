export { type AiTools, createAiTools } from './ai-tools.ts';
export { createClaude } from './claude/index.ts';
export { type CodexConnection, createCodex, isolatedCodexConfig } from './codex/index.ts';
export type { ProviderParts } from './parts.ts';
export { createToolPrograms, type ToolPrograms } from './programs.ts';
export {
  createProviderQuestions,
  type InteractionOptions,
  UnsupportedProviderRequest,
} from './questions/index.ts';
export { createProviderSessions, type ProviderSessions } from './sessions.ts';
export type {
  ProviderAdapter,
  ProviderEvent,
  ProviderImage,
  ProviderRunOptions,
  SessionDescriptor,
  StartTurn,
} from './turn.ts';
export { ProviderMissingError, ProviderVersionError } from './versions.ts';
