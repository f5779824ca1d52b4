import { changeTask, lockedTask, returnToPerson } from '../actions/index.ts';
import { type Database, transaction } from '../database/index.ts';
import { isInHand } from './actions.ts';

/** After a reply, and without its conversation, the Actions that it has not finished wait for the person. */
export async function settleChat(database: Database, chatId: string) {
  await putOffUnbegun(database, chatId);
  const tasks = await database
    .selectFrom('tasks')
    .select('id')
    .where('taken_up_in', '=', chatId)
    .where('status', '=', 'in_progress')
    .execute();
  for (const { id } of tasks)
    await transaction(database, async (open) => {
      const task = await lockedTask(open, id);
      if (task.status !== 'in_progress' || task.error || (await isInHand(open, task))) return;
      await returnToPerson(open, task);
    });
}

/** What a reply has recorded and not begun waits for the person: nobody else would carry it out. */
async function putOffUnbegun(database: Database, chatId: string) {
  const tasks = await database
    .selectFrom('tasks')
    .select('id')
    .where('conversation_id', '=', chatId)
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
