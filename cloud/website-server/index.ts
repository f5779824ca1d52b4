export { WebsiteServers } from './access.ts';
export { type ServerPlace, saveServerSecret, serverOf } from './place.ts';
