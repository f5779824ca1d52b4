export { isHeldBy, type OpenChange } from './changes.ts';
export { publish, takeBack } from './publish.ts';
export { commitForReview, movedElsewhere, reviewedHead } from './review.ts';
