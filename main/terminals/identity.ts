import type { TerminalScope } from '../../shared/bridge/index.ts';
import { hashOf } from '../../shared/hash.ts';

/** A terminal together with the confirmed person it belongs to. */
export interface TerminalIdentity extends TerminalScope {
  userId: string;
}

/** Names a terminal's files, so that a tab finds its own again after a restart. */
export const identityKey = ({ userId, orgId, siteId, tabId }: TerminalIdentity) =>
  hashOf(JSON.stringify([userId, orgId, siteId, tabId]));
