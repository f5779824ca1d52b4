export { AGENT_PAGES, type AppAction, WEBSITE_SECTIONS } from './app-action.ts';
export {
  BACKGROUND_WORK_ENDED,
  type EditsState,
  isUnasked,
  type LiveRun,
  RESPONSE_ENDING,
  type RunEvent,
  type RunSnapshot,
  SAVE_DOCUMENTS,
  type ToolActivityStep,
  type UnaskedMessage,
  WAITING_FOR_COMMAND,
  type WrittenDocuments,
} from './events.ts';
export {
  type AskedPermission,
  type Asker,
  askedPermission,
  type PermissionChoiceId,
  type PermissionSubject,
  type ProviderAnswer,
  type ProviderModel,
  type ProviderPermission,
  type ProviderQuestion,
  type ProviderRequest,
  type ProviderStatus,
  providerAnswer,
} from './providers.ts';
export {
  type AiSelection,
  type ProviderId,
  providerId,
  type RunInput,
  runInput,
  selection,
} from './selection.ts';
export { cleanTokenUsage, type TokenUsage } from './token-usage.ts';
