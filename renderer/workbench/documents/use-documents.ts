import { type CloudDocument, documentRequests, filled } from '../../../shared/cloud/index.ts';
import { useRemote } from '../../cloud/index.ts';

/** The documents of a website's context. */
export const useDocuments = (orgId: string, siteId: string) =>
  useRemote<CloudDocument[]>(filled(documentRequests.list, { org: orgId, site: siteId }).path);
