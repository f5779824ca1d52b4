export { activateSetup } from './activation.ts';
export { setupContext } from './context.ts';
export { signatureOf } from './documents.ts';
export { preflight } from './preflight.ts';
export {
  agentsSetup,
  beginSetup,
  cancelLostSetups,
  changeSetup,
  isOwn,
  keepsLocalWebsite,
  liveSetups,
  type Sender,
  saved,
  setupInForce,
  setupOfChat,
  setupRecord,
  setupSeenBy,
} from './setups.ts';
export {
  availableStaging,
  demandStaging,
  linkStaging,
  openedStaging,
  stagingOf,
} from './staging.ts';
export { demandHarmless, NOT_STAGING } from './staging-protections.ts';
