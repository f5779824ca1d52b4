import type { Database } from '../../database/index.ts';
import { isLeftOnStaging } from './branches/index.ts';

/** Where the change of an Action is live. */
const PUBLISHED = ['ready_for_review', 'complete'];

/**
 * What people have decided about the changes that these attempts of a person have prepared. One that waits for its review,
 * or for somebody to go on with it, is left out. About one whose Action went with its website nobody decides any more: it
 * stays where it is.
 */
export async function decidedChanges(
  database: Database,
  {
    workspaceId,
    userId,
    attempts,
  }: { workspaceId: string; userId: string; attempts: readonly string[] },
) {
  const prepared = await database
    .selectFrom('task_attempts')
    .innerJoin('tasks', 'tasks.id', 'task_attempts.task_id')
    .leftJoin('chats', 'chats.task_id', 'tasks.id')
    .select(['task_attempts.id as attempt', 'tasks.status', 'open_changes', 'chats.id as chatId'])
    .where('task_attempts.id', 'in', attempts)
    .where('task_attempts.user_id', '=', userId)
    .where('tasks.workspace_id', '=', workspaceId)
    .execute();
  const gone = attempts.filter((id) => !prepared.some(({ attempt }) => attempt === id));
  const decided = prepared.flatMap(({ attempt, status, open_changes, chatId }) => {
    const open = open_changes?.find((change) => change.attempt === attempt);
    // An Action that was declined and is wanted again begins anew, without what it had changed.
    if (status !== 'declined' && open && !isLeftOnStaging(open)) return [];
    const stays = !open && PUBLISHED.includes(status);
    return { attempt, stays, ...(chatId && { chatId }) };
  });
  return [...decided, ...gone.map((attempt) => ({ attempt, stays: true }))];
}
