export type { Progress } from './export-website.ts';
export { WebsiteExports } from './exports.ts';
