import type { Database } from '../database/index.ts';
import { notFound } from '../http/refusal.ts';

/** Refuses what an agent wants unless it comes from a message that the person wrote. */
export async function assertAsked(
  database: Database,
  { userId, chatId, messageId }: { userId: string; chatId: string; messageId: string },
) {
  const message = await database
    .selectFrom('messages')
    .innerJoin('chats', 'chats.id', 'chat_id')
    .select('messages.id')
    .where('messages.id', '=', messageId)
    .where('chat_id', '=', chatId)
    .where('role', '=', 'user')
    .where((message) =>
      message.or([message('user_id', '=', userId), message('writer_id', '=', userId)]),
    )
    .executeTakeFirst();
  if (!message) throw notFound('message');
}
