import type { Database } from '../database/index.ts';

/** The conversations that the window lists: those that the person has begun, and Actions' that they have written in. */
export const ownChats = (database: Database, workspace: string, userId: string) =>
  database
    .selectFrom('chats')
    .where('workspace_id', '=', workspace)
    .where((chat) =>
      chat.or([
        chat('user_id', '=', userId).and('task_id', 'is', null),
        // An Action's conversation is listed for those who have written in it.
        chat('task_id', 'is not', null).and(
          chat.exists(
            chat
              .selectFrom('messages')
              .select('messages.id')
              .whereRef('chat_id', '=', 'chats.id')
              .where('role', '=', 'user')
              .where('writer_id', '=', userId),
          ),
        ),
      ]),
    );
