export {
  addAdmWebsite,
  connectAccount,
  connectAdmWebsite,
  recheckAccount,
  refreshAccount,
} from './adm-tools/index.ts';
export {
  cancelHandoff,
  listApplications,
  openHandoff,
  readinessOf,
  receiveToken,
  selectApplication,
  verifyApplication,
} from './cloudways/index.ts';
export { keepAccess, readIdentity, saveAccess } from './connection.ts';
export { setEnvironment, setFolder } from './environment.ts';
export {
  beginExploration,
  cancelExploration,
  discoveryOf,
  exploreServer,
} from './explorations/index.ts';
export { moveAndExplore, verifyAndExplore } from './explored-access.ts';
export { verifyGoDaddyWebsite } from './godaddy.ts';
export {
  askForChange,
  confirmRequest,
  declineRequest,
  hostingTools,
  providerConnection,
  readFromProvider,
} from './hosting-requests.ts';
export { publicKeyOf } from './own-key.ts';
export { forgetProviderToken, providerToken } from './provider-token.ts';
export { tryRefused } from './refused-access.ts';
export { findLostWebsites, withdrawRefused } from './saved-access.ts';
export { lockHosting } from './saved-connection.ts';
export { checkServer } from './server-check.ts';
export { prepareServerKey, recordServer, verifyServerKey } from './server-keys.ts';
export { setAddress } from './set-address.ts';
export { addSiteGroundWebsite, createSiteGroundKey, saveSiteGroundServer } from './siteground.ts';
export { adoptWebsites, connectSiteGroundWebsite, saveInventory } from './siteground-account.ts';
export { surroundingsOf } from './surroundings.ts';
export { takenBy, websitesIn } from './taken-folder.ts';
export { verifyWordPress } from './verify-wordpress.ts';
export {
  checkKey,
  judgeAnew,
  KEY_PROVIDERS,
  keyToWithdraw,
  lookAgain,
  lookAtDoubted,
  prepareKey,
  reachOfKey,
  reasonOfKey,
  soon,
  verifyKey,
  withdrawKeys,
} from './website-key/index.ts';
export { addFoundWebsite, addWebsite, freeWordPress, IN_WORKSPACE } from './websites.ts';
export {
  demandNothingBeyond,
  forgetLists,
  hostingsLeadingBeyond,
} from './websites-beyond.ts';
