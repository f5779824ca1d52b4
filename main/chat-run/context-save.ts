import { join } from 'node:path';
import type { CloudCall } from '../cloud-call/index.ts';
import { type DocumentChange, saveContextRepository } from '../context-repository/index.ts';
import { keyedQueue } from '../files/index.ts';
import { syncWebsiteContext } from '../workspaces/index.ts';

/** Shared by all replies: the cloud refuses all but one of those that save to a repository at once. */
const inOrder = keyedQueue();

/** Brings what the agent changed in its working folder to the cloud, one save after another. */
export function createContextSave(options: {
  /** Refuses as soon as somebody else has signed in. */
  api: CloudCall;
  folder: string;
  /** The requests' base: a website's, or the workspace's for a General conversation. */
  base: string;
  documents: readonly unknown[];
  ofWebsite: boolean;
}) {
  const { api, folder, base, ofWebsite } = options;
  const context = `${base}/repositories/context`;
  const skills = `${base}/repositories/skills`;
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
      await saveContextRepository(copy, context, bound(signal), changes);
      if (!changes.length || !ofWebsite) return;
      const saved = await bound(signal)(`${base}/documents`);
      if (Array.isArray(saved)) documents = saved;
    });

  return {
    saveContext,
    async saveSkills(signal: AbortSignal) {
      if (!ofWebsite) return;
      const copy = join(folder, '.trellane/skills');
      await inOrder(skills, () => saveContextRepository(copy, skills, bound(signal), []));
    },
  };
}
