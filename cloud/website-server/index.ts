export { WebsiteServers } from './access.ts';
export {
  fingerprintOf,
  type ServerPlace,
  saveServerSecret,
  serverOf,
} from './place.ts';
