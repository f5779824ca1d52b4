export { createLinks } from './app-links.ts';
export { isInvitationLink } from './invitation-link.ts';
