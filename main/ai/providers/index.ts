export { type AgentTools, type AiTools, createAiTools } from './ai-tools.ts';
export { createClaude } from './claude/index.ts';
export { type CodexConnection, createCodex, isolatedCodexConfig } from './codex/index.ts';
export { createProviderQuestions } from './interactions.ts';
export { whenTold } from './known-models.ts';
export { SIGNED_OUT } from './limits.ts';
export { createToolPrograms, type ToolPrograms } from './programs.ts';
export type { InteractionOptions } from './questions/index.ts';
export { createProviderSessions } from './sessions.ts';
export type {
  BackgroundWords,
  Hold,
  ProviderAdapter,
  ProviderEvent,
  ProviderImage,
  ProviderRunOptions,
  SessionDescriptor,
} from './turn.ts';
export { ProviderMissingError, ProviderVersionError } from './versions.ts';
