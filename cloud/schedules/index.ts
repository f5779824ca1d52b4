export { skipMissedRuns } from './after-restore.ts';
export { startDueWork } from './due.ts';
export { goOnWhereLetIn, tryForWaiting } from './let-in.ts';
export { ownSchedules } from './own.ts';
export { planReviews } from './planned.ts';
export { savedScheduleRows } from './rows.ts';
export { actOnSchedule, savedSchedules, saveSchedule } from './saved.ts';
export { awayComputers, takeOverSchedules } from './take-over.ts';
