import type { Session } from '../../account/session/index.ts';
import { loadWebsiteDocuments } from './documents.ts';
import {
  type ContextStatus,
  contextAvailability,
  recordContextAvailability,
  updateIdentity,
} from './layout.ts';
import type { WorkingFolders } from './preparation.ts';
import { terminalWebsite } from './website.ts';

interface AvailabilityRequest {
  orgId: string;
  siteId: string;
  action: 'status' | 'refresh' | 'later';
}

/** Reads, refreshes and puts off what is pending of a website's context. */
export const createContextAvailabilityRequest =
  (options: {
    session: () => Session | undefined;
    root: () => string;
    preparation: WorkingFolders;
  }) =>
  async ({ orgId, siteId, action }: AvailabilityRequest): Promise<ContextStatus> => {
    const { root, preparation } = options;
    const session = options.session();
    if (!session) throw new Error('Sign in to view website context.');
    const { userId, api, signal } = session;
    const scope = { userId, orgId, siteId };
    const website = await terminalWebsite(api, scope);
    if (action === 'later') return recordContextAvailability(root(), scope, true, true);
    if (action === 'refresh')
      await preparation.prepareWebsiteWorkspace(root(), updateIdentity(scope), {
        skipsWebsiteFolder: true,
        website,
        documents: await loadWebsiteDocuments(api, orgId, siteId),
        connection: null,
        repositories: { siteId, api },
      });
    signal.throwIfAborted();
    return contextAvailability(root(), scope);
  };
