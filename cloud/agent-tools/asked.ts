import { sql } from 'kysely';
import type { Database } from '../database/index.ts';
import { notFound } from '../http/refusal.ts';

interface PersonsChat {
  userId: string;
  chatId: string;
}

/** Refuses what an agent wants unless it comes from a message that the person wrote. */
export async function assertAsked(
  database: Database,
  { messageId, ...place }: PersonsChat & { messageId: string },
) {
  const message = await writtenBy(database, place)
    .where('messages.id', '=', messageId)
    .executeTakeFirst();
  if (!message) throw notFound('message');
}

/** What the person wrote in a conversation. Where a message names no writer, it is its owner’s. */
export const writtenBy = (database: Database, { userId, chatId }: PersonsChat) =>
  database
    .selectFrom('messages')
    .innerJoin('chats', 'chats.id', 'chat_id')
    .select('messages.id')
    .where('chat_id', '=', chatId)
    .where('role', '=', 'user')
    .where(sql`coalesce(writer_id, user_id)`, '=', userId);
