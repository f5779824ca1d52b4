export { moveServer, readIdentity, saveAccess, verifyServer } from './connection.ts';
export { setEnvironment, setFolder } from './environment.ts';
export { addWebsite } from './websites.ts';
export { verifyWordPress } from './wordpress.ts';
