export { createLinks, type LinkReceivers } from './app-links.ts';
export { isInvitationLink } from './invitation-link.ts';
