/*
 * Inserts a support message under its user and `requestId` and then reads back the id, so that a
 * repeated request gets the reference of the first.
 */
import type { SupportMessage } from '../../shared/cloud/index.ts';
import type { SupportDiagnostics } from '../../shared/support-diagnostics.ts';
import type { Database } from '../database/index.ts';

/** Stores a message to support, once however often it comes, and answers its reference. */
export async function keepMessage(
  database: Database,
  userId: string,
  {
    requestId,
    attachments,
    diagnostics,
    ...message
  }: Omit<SupportMessage, 'diagnostics'> & {
    diagnostics: SupportDiagnostics | null;
  },
): Promise<string> {
  await database
    .insertInto('support_messages')
    .values({
      ...message,
      user_id: userId,
      request_id: requestId,
      attachments: JSON.stringify(attachments),
      diagnostics: diagnostics && JSON.stringify(diagnostics),
    })
    .onConflict((conflict) => conflict.columns(['user_id', 'request_id']).doNothing())
    .execute();
  // A conflict inserts nothing and would return no row, so the id is selected separately. Other
  // text under a known `requestId` is not stored.
  const { id } = await database
    .selectFrom('support_messages')
    .select('id')
    .where('user_id', '=', userId)
    .where('request_id', '=', requestId)
    .executeTakeFirstOrThrow();
  return id;
}
