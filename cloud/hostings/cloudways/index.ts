export {
  listApplications,
  readinessOf,
  selectApplication,
  verifyApplication,
} from './applications.ts';
export { cancelHandoff, openHandoff, receiveToken } from './handoff.ts';
