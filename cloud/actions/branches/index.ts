export {
  isHeldBy,
  isLeftOnStaging,
  isUnpublishedOn,
  leaveChanges,
  type OpenChange,
  roleOf,
  rolesOf,
} from './changes.ts';
export {
  broughtTo,
  changedBy,
  filesLeft,
  filesOf,
  filesToBring,
  withGroups,
} from './delivered.ts';
export { publish } from './publish.ts';
export { joinAgain, takeOffBranches } from './resting.ts';
export { commitPrepared, reviewedHead } from './review.ts';
