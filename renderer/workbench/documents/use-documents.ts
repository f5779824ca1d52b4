import { type CloudDocument, documentRequests, filled } from '../../../shared/cloud/index.ts';
import { useRemote } from '../../cloud/index.ts';
import { useWindowEvent } from '../use-window-event.ts';

type Documents = { orgId: string; siteId: string };

const CHANGED = 'trellane:documents-changed';

/** Lets all that shows these documents read them again. */
export const tellDocumentsChanged = (detail: Documents) =>
  window.dispatchEvent(new CustomEvent(CHANGED, { detail }));

/** The documents of a website's context. */
export function useDocuments(orgId: string, siteId: string) {
  const documents = useRemote<CloudDocument[]>(
    filled(documentRequests.list, { org: orgId, site: siteId }).path,
  );
  useWindowEvent(CHANGED, (changed: Documents) => {
    if (changed.orgId === orgId && changed.siteId === siteId) documents.reload();
  });
  return documents;
}
