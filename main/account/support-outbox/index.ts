export { SupportOutbox } from './outbox.ts';
