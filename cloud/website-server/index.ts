export { WebsiteServers } from './access.ts';
export { quoted } from './commands.ts';
export { NothingStarted } from './connections.ts';
export { type ServerPlace, saveServerSecret, serverOf } from './place.ts';
export type { CommandResult, ShortCommand } from './short-command.ts';
