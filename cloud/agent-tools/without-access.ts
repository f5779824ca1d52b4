import { failAttempt, withdrawOrders } from '../actions/index.ts';
import { transaction } from '../database/index.ts';
import { Refusal } from '../http/refusal.ts';
import type { Services } from '../http/route.ts';
import { workWithoutAccess } from '../rights/index.ts';
import { settleChat } from './settle.ts';

const ACCESS_ENDED =
  'The access to this website ended while this work was under way. Somebody who has access can go on with it.';

/**
 * Somebody may have lost an access, or a website was disabled: nothing new begins there, a command under way comes to
 * its end, and others can go on with the Actions.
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
    .selectAll('task_attempts')
    .select('tasks.site_id as other_site_id')
    .where('tasks.workspace_id', '=', workspaceId)
    .where('ended_at', 'is', null)
    .execute();
  for (const attempt of await workWithoutAccess(database, workspaceId, attempts))
    await failAttempt(database, attempt, { error: ACCESS_ENDED, canceled: false }).catch(
      (error) => {
        // It has just ended by itself.
        if (!(error instanceof Refusal)) throw error;
      },
    );

  const conversations = await database
    .selectFrom('tasks')
    .innerJoin('chats', 'chats.id', 'taken_up_in')
    .select(['chats.id', 'tasks.site_id', 'chats.user_id'])
    .where('tasks.workspace_id', '=', workspaceId)
    .where('tasks.status', '=', 'in_progress')
    .execute();
  for (const { id } of await workWithoutAccess(database, workspaceId, conversations))
    await settleChat(database, id);
}
