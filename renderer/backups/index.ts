export { ClosedWebsites } from './closed-websites.tsx';
export { KeptBackups } from './kept-backups.tsx';
export { MissingLinks } from './missing-links.tsx';
export { RestoreNote } from './restore-note.tsx';
export { useOnDisk } from './use-on-disk.ts';
export { MissingBackup, WayBack } from './way-back.tsx';
