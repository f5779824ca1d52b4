export { KeptBackups } from './kept-backups.tsx';
export { MissingLinks } from './missing-links.tsx';
export { WayBack } from './way-back.tsx';
