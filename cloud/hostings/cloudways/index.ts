export {
  listApplications,
  readinessOf,
  selectApplication,
  verifyApplication,
  websitesOfToken,
} from './applications.ts';
export { cancelHandoff, openHandoff, receiveToken } from './handoff.ts';
