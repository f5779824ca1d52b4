import { join } from 'node:path';
import { type OthersWords, othersWordsRequests } from '../../../shared/cloud/index.ts';
import { CloudRequestError } from '../../base/errors/index.ts';
import { ask } from '../../cloud/call/index.ts';
import { cloudCommitOf } from '../../repositories/context/index.ts';
import type { WorkspaceApi } from './documents.ts';

export interface ReadPlace {
  orgId: string;
  siteId: string;
  /** The working folder in which an AI reads the website's documents and skills, once they lie there. */
  folder?: string;
  /** The commit whose documents it reads, where they lie in no folder. */
  context?: string | null;
}

/**
 * What people have written for a website who may work on it alone, and nobody has read yet whose computers follow it. What
 * an AI has before it counts, also where somebody has replaced that since.
 */
export async function unreadWords(
  api: WorkspaceApi,
  { orgId: org, siteId: site, folder, context }: ReadPlace,
): Promise<OthersWords | null> {
  const commitOf = async (name: string) =>
    (folder && (await cloudCommitOf(join(folder, '.trellane', name)))) || undefined;
  const query = {
    context: context ?? (await commitOf('context')),
    skills: await commitOf('skills'),
  };
  try {
    return (await ask(api, othersWordsRequests.unread, { org, site, query })).words;
  } catch (error) {
    // An older service keeps no such record.
    if (error instanceof CloudRequestError && error.status === 404) return null;
    throw error;
  }
}
