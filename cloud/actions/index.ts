export {
  beginSession,
  claim,
  heldAttempt,
} from './attempts.ts';
export { isCarriedOutElsewhere } from './computers/abandoned.ts';
export { lacksFor } from './computers/beforehand.ts';
export { changedWebsite, exclusionOf, placesOf } from './computers/claimable.ts';
export {
  type Computer,
  computersOf,
  hasModel,
  isOnline,
  noteComputer,
} from './computers/computers.ts';
export { failAttempt, stopAttempt } from './computers/end-attempt.ts';
export { endedAccounts } from './computers/ended-accounts.ts';
export { endLapsedAttempts, endSilentAttempts, silenceOf } from './computers/lapsed.ts';
export { IS_LOOK_UNDER_WAY, latestRuns, obstacleTo, toldOf } from './computers/schedule-runs.ts';
export { holdsUpOthers, waitsFor } from './computers/waits.ts';
export { runnersOf, type Worker } from './computers/workers.ts';
export { setAsideAfterRestore } from './decisions/after-restore.ts';
export {
  approvedWebsites,
  demandApproved,
  demandDecided,
  editAsAgent,
  isAwaited,
  isUndecided,
} from './decisions/approval.ts';
export { decide, GOING_ON, goOnByItself, queue } from './decisions/decisions.ts';
export {
  assess,
  beginnerAt,
  beginnerOf,
  carryOut,
  moveScheduled,
  noteRun,
  type Occasion,
  repeat,
  withdrawRuns,
  withdrawScheduled,
} from './decisions/ordered.ts';
export { beginBefore, dueNext, isScheduled, keepsDate, leaveToDate } from './decisions/planned.ts';
export { withdrawOrders } from './decisions/withdrawn.ts';
export { isHeldBy, isUnpublishedOn, type OpenChange } from './files/branches/index.ts';
export { decidedChanges } from './files/decided-changes.ts';
export { declined, takeOff, takeOffLeft } from './files/declined.ts';
export { deliveryThere } from './files/delivery-there.ts';
export { deliveryFor } from './files/held.ts';
export { liveNow } from './files/live-now.ts';
export { acceptPrepared, reviewedSource } from './files/source.ts';
export { earlierActions } from './findings/earlier.ts';
export { excludedFromUpdates } from './findings/excluded.ts';
export { closedTasks, recentTasks } from './recent.ts';
export { acceptOnce, acceptReport, restAfter } from './results.ts';
export {
  activityOf,
  chatOf,
  readInputs,
  showActivity,
  writeToWorker,
} from './task/conversation.ts';
export { isAnswering } from './task/homepage.ts';
export { liveAfterConversation, returnToPerson, verifiedLive } from './task/live.ts';
export { demandStagingReached, sourcePathsOf } from './task/route.ts';
export { runsLive, setExecution } from './task/settings.ts';
export { changeTask, madeIn, ORDERS } from './task/steps.ts';
export {
  CONVERSATION_SOURCE,
  demandStillAllowed,
  listed,
  listRecord,
  lockedTask,
  recordEvent,
  settingOf,
  type Task,
  taskOf,
  taskOfChat,
  taskRecord,
} from './task/tasks.ts';
