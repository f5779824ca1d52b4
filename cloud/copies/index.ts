export { acceptLinks, knownLinks } from './accepted-links.ts';
export type { Progress } from './export-website.ts';
export { WebsiteExports } from './exports.ts';
export { closedByRestore, lastRestore, putBack } from './restores.ts';
export { waysBack } from './ways-back.ts';
