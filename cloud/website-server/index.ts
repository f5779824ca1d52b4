export { WebsiteServers } from './access.ts';
export { ASK, byOwner, DEMAND_WP_CLI, NO_WP_CLI } from './as-owner.ts';
export { BELONGS_HERE } from './as-website.ts';
export { OWN_TOOLS, quoted, whyNotThere } from './commands.ts';
export { LOGIN_NOT_LET_IN, NothingStarted, type OnRefused } from './connections.ts';
export {
  ACCESS_ENDED,
  endExpiredAccesses,
  leaseStart,
  liveAccess,
  liveAccesses,
  presentAccesses,
  presentSince,
  renewAccessOfTask,
  renewedAccess,
} from './live-access.ts';
export {
  answerOf,
  type LongCommand,
  type RunningCommand,
  TooManyWords,
} from './long-command.ts';
export { madeForVisitor } from './made-for-visitor.ts';
export {
  type AccessPlace,
  AWAITS_LOGIN,
  accessOf,
  fingerprintOf,
  isRefused,
  LOGIN_LOST,
  nextSecretOf,
  REFUSED,
  type SavedSignIn,
  type ServerPlace,
  type ServerSecret,
  type ServerSignIn,
  saveServerSecret,
  serverFor,
  serverOf,
  serverOfHosting,
  serverSecretOf,
  sharedServerOf,
  usableSecretOf,
  withdrawOwnerInvitation,
} from './place.ts';
export { InnerAddress, Reach } from './reach.ts';
export {
  commandRecord,
  commandsOn,
  leftBehind,
  runningCommands,
  touching,
} from './record.ts';
export { broughtBack, broughtBackInPart, closing, restoredSince, restoring } from './restores.ts';
export { type ShortCommand, TOO_SLOW } from './short-command.ts';
export { reasonIn } from './words.ts';
