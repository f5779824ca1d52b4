import { loadWebsiteDocuments, type WorkspaceApi } from './documents.ts';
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
    /** The confirmed person, while a session cookie exists and no sign-out runs. */
    actor: () => string | undefined;
    api: WorkspaceApi;
    root: () => string;
    preparation: WorkingFolders;
  }) =>
  async ({ orgId, siteId, action }: AvailabilityRequest): Promise<ContextStatus> => {
    const { actor, api, root, preparation } = options;
    const userId = actor();
    if (!userId) throw new Error('Sign in to view website context.');
    const samePerson = () => {
      if (actor() !== userId) throw new Error('The signed-in account changed.');
    };
    const scope = { userId, orgId, siteId };
    const website = await terminalWebsite(api, scope);
    samePerson();
    if (action === 'later') return recordContextAvailability(root(), scope, true, true);
    if (action === 'refresh') {
      const own: WorkspaceApi = async (...request) => {
        samePerson();
        const answer = await api(...request);
        samePerson();
        return answer;
      };
      await preparation.prepareWebsiteWorkspace(root(), updateIdentity(scope), {
        skipModel: true,
        website,
        documents: await loadWebsiteDocuments(own, orgId, siteId),
        connection: null,
        repositories: { siteId, api: own },
      });
    }
    samePerson();
    return contextAvailability(root(), scope);
  };
