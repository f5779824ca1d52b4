import { hashOf } from '../../../shared/hash.ts';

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
  const digest = hashOf(JSON.stringify(parts));
  const part = (from: number, to: number) => digest.slice(from - 1, to);
  return `${part(1, 8)}-${part(9, 12)}-4${part(14, 16)}-a${part(18, 20)}-${part(21, 32)}`;
}
