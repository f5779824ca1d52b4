export { createSupportDrafts } from './drafts.ts';
export { SupportOutbox } from './outbox.ts';
