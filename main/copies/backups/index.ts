export { createCopyRequest } from './copy-request.ts';
export { backupProgress, verifyForTask } from './for-task.ts';
export { unacceptedLinks } from './links.ts';
export type { CopySpace } from './room.ts';
export { WebsiteBackups } from './website-backups.ts';
