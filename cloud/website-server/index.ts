export { WebsiteServers } from './access.ts';
export {
  fingerprintOf,
  type ServerPlace,
  type ServerSecret,
  saveServerSecret,
  serverOf,
} from './place.ts';
