export { AgentReads } from './agent-reads.ts';
export { answerAfter, keepAnswer, keptAnswer } from './answers.ts';
export {
  accountApi,
  api,
  ask,
  asPersonNow,
  invalidateAccountApiReads,
  invalidateApiReads,
  outdatedEvent,
  sessionEndedEvent,
} from './api.ts';
export {
  isOutdated,
  isSuperseded,
  transientApiError,
  workspaceIsClosed,
} from './api-error.ts';
export { forgetAskedForWork, noteAskedForWork, useWorkRefusal } from './asked-for-work.ts';
export { onChange, tellActionsChanged, tellChanged, useChange } from './changes.ts';
export { retryRequest } from './retry-request.ts';
export { awayText, isSaidAbove, onReturn, service, untilReturn } from './service.ts';
export { thisDevice, useThisDevice } from './this-device.ts';
export { unchangedParts } from './unchanged-parts.ts';
export {
  asActionsChange,
  type Continued,
  type Remote,
  useRemote,
} from './use-remote.ts';
export { readSupportSubmissions, useSupportSubmissions } from './use-support-submissions.ts';
