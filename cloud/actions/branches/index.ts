export {
  isHeldBy,
  isLeftOnStaging,
  isUnpublishedOn,
  leaveChanges,
  type OpenChange,
  roleOf,
} from './changes.ts';
export { publish, takeBack } from './publish.ts';
export { joinAgain, takeAside } from './resting.ts';
export { commitPrepared, reviewedHead } from './review.ts';
