export { setSkillSchedule, skillSchedule, skillSchedulesOf } from './skill-schedules.ts';
