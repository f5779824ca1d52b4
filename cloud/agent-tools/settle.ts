import { changeTask, lockedTask, returnToPerson } from '../actions/index.ts';
import { type Database, transaction } from '../database/index.ts';
import type { EndedReplies } from '../instances/index.ts';
import { isInHand } from './actions.ts';
import { writtenBy } from './asked.ts';

/** After a reply, and without its conversation, the Actions that it has not finished wait for the person. */
export async function settleReplies(database: Database, ended: EndedReplies) {
  await putOffUnbegun(database, ended);
  const tasks = await begunBy(database, ended)
    .where('taken_up_in', '=', ended.chatId)
    .where('status', '=', 'in_progress')
    .execute();
  for (const { id, incident_id } of tasks)
    await transaction(database, async (open) => {
      const task = await lockedTask(open, id);
      if (task.incident_id !== incident_id) return;
      if (task.status !== 'in_progress' || task.error || (await isInHand(open, task))) return;
      await returnToPerson(open, task);
    });
}

/** What a reply has recorded and not begun waits for the person: nobody else would carry it out. */
async function putOffUnbegun(database: Database, ended: EndedReplies) {
  const tasks = await begunBy(database, ended)
    .where('conversation_id', '=', ended.chatId)
    .where('status', '=', 'queued')
    .where('waiting', '=', false)
    .execute();
  for (const { id } of tasks)
    await transaction(database, async (open) => {
      const task = await lockedTask(open, id);
      if (task.status !== 'queued' || task.waiting) return;
      await changeTask(open, task, 'backlog', {});
    });
}

/** The Actions that bear these replies’ names. */
function begunBy(database: Database, { chatId, userId, incidentId }: EndedReplies) {
  const tasks = database.selectFrom('tasks').select(['id', 'incident_id']);
  if (!userId) return tasks;
  const own = writtenBy(database, { chatId, userId });
  return tasks.where(
    'incident_id',
    'in',
    incidentId ? own.where('messages.id', '=', incidentId) : own,
  );
}
