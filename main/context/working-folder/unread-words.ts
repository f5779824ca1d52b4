import { type OthersWords, othersWordsRequests } from '../../../shared/cloud/index.ts';
import { CloudRequestError } from '../../base/errors/index.ts';
import { ask } from '../../cloud/call/index.ts';
import type { WorkspaceApi } from './documents.ts';

/** What people have written for a website who may work on it alone, and nobody has read yet whose computers follow it. */
export async function unreadWords(
  api: WorkspaceApi,
  { orgId: org, siteId: site }: { orgId: string; siteId: string },
): Promise<OthersWords | null> {
  try {
    return (await ask(api, othersWordsRequests.unread, { org, site })).words;
  } catch (error) {
    // An older service keeps no such record.
    if (error instanceof CloudRequestError && error.status === 404) return null;
    throw error;
  }
}
