export { serviceConnectorTools } from './service-tools.ts';
export { siteConnectorTools } from './website-tools.ts';
