export { KeptBackups } from './kept-backups.tsx';
export { MissingLinks } from './missing-links.tsx';
export { RestoreNote } from './restore-note.tsx';
export { WayBack } from './way-back.tsx';
