export { WebsiteExports } from './exports.ts';
