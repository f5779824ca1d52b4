import { uuidOf } from '../../../shared/hash.ts';

/** The same work on the same website always asks under the same id, and so is given one access. */
export function attachmentRequestId(work: {
  userId: string;
  sourceChatId: string;
  incidentId: string;
  workspaceId: string;
  siteId: string;
  parentRunId?: string;
}): string {
  const { userId, sourceChatId, incidentId, workspaceId, siteId, parentRunId } = work;
  const parts = ['general-attachment', userId, sourceChatId, incidentId, workspaceId, siteId];
  if (parentRunId) parts.push(parentRunId);
  return uuidOf(JSON.stringify(parts));
}
