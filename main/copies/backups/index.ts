export { createCopyRequest } from './copy-request.ts';
export { verifyForTask } from './for-task.ts';
export { unacceptedLinks } from './links.ts';
export { createProgressText } from './progress-text.ts';
export type { CopySpace } from './room.ts';
export { WebsiteBackups } from './website-backups.ts';
