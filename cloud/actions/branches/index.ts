export {
  isHeldBy,
  isLeftOnStaging,
  isUnpublishedOn,
  leaveChanges,
  type OpenChange,
} from './changes.ts';
export { publish, takeBack } from './publish.ts';
export { commitPrepared, reviewedHead } from './review.ts';
