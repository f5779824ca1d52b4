export { AgentReads } from './agent-reads.ts';
export {
  accountApi,
  api,
  ask,
  githubSignInEvent,
  invalidateAccountApiReads,
  invalidateApiReads,
} from './api.ts';
export {
  ApiError,
  isSuperseded,
  needsGitHubSignIn,
  retryDelay,
  transientApiError,
} from './api-error.ts';
export { ApiReads } from './api-reads.ts';
export { taskChangedEvent, useRemote } from './use-remote.ts';
