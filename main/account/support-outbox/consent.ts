import { z } from 'zod';
import { hashOf } from '../../../shared/hash.ts';
import { cloudPath } from '../../cloud/path/index.ts';

export interface SupportRequest {
  path: string;
  method: string;
  body?: unknown;
}

const reportSend = cloudPath('/api/support/chats/{any}/reports/{any}/send');
const draft = z.object({ requestId: z.uuid() });
const seenReport = z.object({ version: z.unknown() });

/**
 * Under which id the person has asked for a message to be sent, and what they agreed to; nothing for any other
 * request. A problem report stays the same one with newer diagnostics, as long as its text has not changed.
 */
export function supportConsent({ path, method, body }: SupportRequest) {
  if (method !== 'POST') return;
  const fingerprint = (agreed: unknown) => hashOf(JSON.stringify([path, agreed]));
  if (path === '/api/support') {
    const { data } = draft.safeParse(body);
    return data && { id: data.requestId, fingerprint: fingerprint(body) };
  }
  const report = z.uuid().safeParse(reportSend(path)?.[1]);
  const { data } = seenReport.safeParse(body);
  return report.success && data
    ? { id: report.data, fingerprint: fingerprint(data.version) }
    : undefined;
}
