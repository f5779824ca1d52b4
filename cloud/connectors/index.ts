export { contentsquareTools, readContentsquare } from './contentsquare.ts';
export { addReference, removeReference, saveReferenceNotes } from './figma-changes.ts';
export { checkFigmaLinks } from './figma-checks.ts';
export {
  forgetDropped,
  rememberConversation,
  rememberDocument,
  rememberShared,
} from './figma-memory.ts';
export { referencePage } from './figma-references.ts';
export type { OutsideClients } from './outside-services.ts';
export {
  cancelOwn,
  checkOwnFigma,
  connectOwn,
  disconnectOwn,
  ownConnection,
} from './own-connections.ts';
export { refreshResources, resourcesOf } from './resources.ts';
export { connectorPages } from './return-page.ts';
export { beginSignIn, cancelAttempt, readAttempt } from './sign-in.ts';
export {
  accountToChooseFrom,
  saveConnectorSettings,
  websiteConnectors,
} from './website-connectors.ts';
export {
  accountCatalogue,
  disconnectAccount,
  websitesOfAccount,
} from './workspace-accounts.ts';
