import { join } from 'node:path';
import {
  asSent,
  type ContextSaveRequest,
  documentRequests,
  repositoryAddress,
} from '../../../shared/cloud/index.ts';
import { keyedQueue } from '../../base/files/index.ts';
import { ask, type CloudCall } from '../../cloud/call/index.ts';
import { type DocumentChange, saveContextRepository } from '../../repositories/context/index.ts';
import { syncWebsiteContext } from '../working-folder/index.ts';

/** Shared by all replies: the cloud refuses all but one of those that save to a repository at once. */
const inOrder = keyedQueue();

/** Brings what the agent changed in its working folder to the cloud, one save after another. */
export function createContextSave(options: {
  /** Refuses as soon as somebody else has signed in. */
  api: CloudCall;
  folder: string;
  orgId: string;
  /** None for a General conversation: it has the workspace's own context. */
  siteId: string | null;
  documents: readonly unknown[];
  /** Of the Study that writes here, where there is one. */
  studyReceipt?: () => ContextSaveRequest['studyReceipt'];
}) {
  const { api, folder, orgId, siteId } = options;
  const place = { org: orgId, ...(siteId && { site: siteId }) };
  const context = repositoryAddress({ ...place, kind: 'context' });
  const skills = repositoryAddress({ ...place, kind: 'skills' });
  let documents = options.documents;
  const bound =
    (signal: AbortSignal) =>
    (...[path, method, body]: Parameters<CloudCall>) => {
      signal.throwIfAborted();
      return api(path, method, body, undefined, signal);
    };

  const saveContext = (signal: AbortSignal) =>
    inOrder(context, async () => {
      signal.throwIfAborted();
      const changes: DocumentChange[] = [];
      await syncWebsiteContext(folder, documents, (change) => changes.push(change));
      const copy = join(folder, '.trellane/context');
      await saveContextRepository(copy, context, bound(signal), changes, options.studyReceipt?.());
      if (!changes.length || !siteId) return;
      const saved = await ask(bound(signal), asSent(documentRequests.list), {
        org: orgId,
        site: siteId,
      });
      if (Array.isArray(saved)) documents = saved;
    });

  return {
    saveContext,
    async saveSkills(signal: AbortSignal) {
      if (!siteId) return;
      const copy = join(folder, '.trellane/skills');
      await inOrder(skills, () => saveContextRepository(copy, skills, bound(signal), []));
    },
  };
}
