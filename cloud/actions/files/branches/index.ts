export {
  broughtTo,
  changedBy,
  type FileState,
  filesNoLongerHeld,
  filesOf,
  filesToBring,
  withGroups,
} from './brought.ts';
export {
  isHeldBy,
  isLeftOnStaging,
  isUnpublishedOn,
  leaveChanges,
  type OpenChange,
} from './changes.ts';
export { publish } from './publish.ts';
export { joinAgain, takeOffBranches } from './resting.ts';
export { commitPrepared, reviewedHead } from './review.ts';
