import { sql } from 'kysely';
import type { ReplyProgress } from '../../shared/cloud/index.ts';
import type { Database } from '../database/index.ts';

/** What has become of the reply to a person's message, as its computer has told it last. */
export interface KnownReply extends Omit<ReplyProgress, 'silentFor'> {
  /** The id under which the reply is saved. */
  id: string;
  at: string;
}

/** As it is saved from now on. */
export const knownReply = (reply: Omit<KnownReply, 'at'>) =>
  JSON.stringify({ ...reply, at: new Date().toISOString() } satisfies KnownReply);

/** Notes what a computer tells. A reply that has ended isn't under way again, however late such a word arrives. */
export async function noteReply(
  database: Database,
  { chatId, messageId }: { chatId: string; messageId: string },
  reply: Omit<KnownReply, 'at'>,
) {
  await database
    .updateTable('messages')
    .set({ reply: knownReply(reply) })
    .where('id', '=', messageId)
    .where('chat_id', '=', chatId)
    .where('role', '=', 'user')
    .where(
      sql<boolean>`(reply is null or reply->>'id' <> ${reply.id} or reply->>'state' = 'running')`,
    )
    .execute();
}

export const replyProgress = ({ id: _, at, ...reply }: KnownReply): ReplyProgress =>
  reply.state === 'running'
    ? { ...reply, silentFor: Math.round((Date.now() - Date.parse(at)) / 1000) }
    : { state: reply.state };
