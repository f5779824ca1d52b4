export { moveServer, readIdentity, saveAccess, verifyServer } from './connection.ts';
export { addWebsite } from './websites.ts';
export { verifyWordPress } from './wordpress.ts';
