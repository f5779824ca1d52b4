export { WebsiteServers } from './access.ts';
export { OWN_TOOLS, quoted } from './commands.ts';
export { NothingStarted } from './connections.ts';
export { identityOf } from './identity.ts';
export type { LongCommand, RunningCommand } from './long-command.ts';
export {
  fingerprintOf,
  type ServerPlace,
  type ServerSecret,
  type ServerSignIn,
  saveServerSecret,
  serverOf,
  serverOfHosting,
  serverSecretOf,
  sharedServerOf,
} from './place.ts';
export {
  endExpiredRuns,
  liveProjectRun,
  liveProjectRuns,
  renewRunsOfTask,
} from './project-runs.ts';
export type { CommandResult, ShortCommand } from './short-command.ts';
