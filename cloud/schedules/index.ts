export { startDueWork } from './due.ts';
export { planReviews } from './planned.ts';
export { actOnSchedule, savedSchedules, saveSchedule } from './saved.ts';
export { setSkillSchedule, skillSchedulesOf } from './skill-schedules.ts';
