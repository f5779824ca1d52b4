export {
  isHeldBy,
  isLeftOnStaging,
  isUnpublishedOn,
  leaveChanges,
  type OpenChange,
  roleOf,
  rolesOf,
} from './changes.ts';
export { broughtTo, filesLeft, filesOf, filesToBring } from './delivered.ts';
export { publish, takeBack } from './publish.ts';
export { joinAgain, takeAside } from './resting.ts';
export { commitPrepared, reviewedHead } from './review.ts';
