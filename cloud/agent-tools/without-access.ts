import { failAttempt, withdrawOrders } from '../actions/index.ts';
import { transaction } from '../database/index.ts';
import { Refusal } from '../http/refusal.ts';
import type { Services } from '../http/route.ts';
import { plansWithoutPerson } from '../rights/index.ts';
import { settleChat } from './settle.ts';

const ACCESS_ENDED =
  'The access to this website ended while this work was under way. Somebody who has access can go on with it.';

/**
 * Somebody may have lost an access: nothing new begins by it, a command under way comes to its end, and others can go on
 * with the Actions.
 */
export async function endLostAccess(
  { database, servers }: Pick<Services, 'database' | 'servers'>,
  workspaceId: string,
) {
  servers.endLapsed();
  await transaction(database, (open) => withdrawOrders(open, workspaceId));
  const attempts = await database
    .selectFrom('task_attempts')
    .innerJoin('tasks', 'tasks.id', 'task_id')
    .innerJoin('websites', 'websites.id', 'task_attempts.site_id')
    .selectAll('task_attempts')
    .select('websites.status')
    .where('tasks.workspace_id', '=', workspaceId)
    .where('ended_at', 'is', null)
    .execute();
  const withoutPerson = await plansWithoutPerson(database, workspaceId, attempts);
  for (const attempt of attempts)
    if (attempt.status === 'disabled' || withoutPerson.has(attempt))
      await failAttempt(database, attempt, { error: ACCESS_ENDED, canceled: false }).catch(
        (error) => {
          // It has just ended by itself.
          if (!(error instanceof Refusal)) throw error;
        },
      );

  const conversations = await database
    .selectFrom('tasks')
    .innerJoin('chats', 'chats.id', 'taken_up_in')
    .innerJoin('websites', 'websites.id', 'tasks.site_id')
    .select(['chats.id', 'tasks.site_id', 'chats.user_id', 'websites.status'])
    .where('tasks.workspace_id', '=', workspaceId)
    .where('tasks.status', '=', 'in_progress')
    .execute();
  const left = await plansWithoutPerson(database, workspaceId, conversations);
  for (const conversation of conversations)
    if (conversation.status === 'disabled' || left.has(conversation))
      await settleChat(database, conversation.id);
}
