export type { OutsideClients } from './outside-services.ts';
export { refreshResources, resourcesOf } from './resources.ts';
export { connectorPages } from './return-page.ts';
export { beginSignIn, cancelAttempt, endInterruptedAttempts, readAttempt } from './sign-in.ts';
export { saveConnectorSettings, websiteConnectors } from './website-connectors.ts';
export {
  accountCatalogue,
  accountOf,
  disconnectAccount,
  websitesOfAccount,
} from './workspace-accounts.ts';
