import type { Database } from '../database/index.ts';
import { plansWithoutPerson } from '../rights/index.ts';
import { changeTask } from './tasks.ts';

const LEFT = 'Whoever ordered this no longer works on the website.';

/**
 * What somebody has ordered or planned ends with their access. It would begin by itself when they come back, months
 * later: so what waits for their computers needs a new approval, and what repeats there is paused.
 */
export async function withdrawOrders(open: Database, workspaceId: string) {
  const waiting = await open
    .selectFrom('tasks')
    .selectAll()
    .where('workspace_id', '=', workspaceId)
    .where('user_id', 'is not', null)
    .where('waiting', '=', true)
    .forUpdate()
    .execute();
  // Nobody approves a look at the website: whoever wants one asks for it anew.
  for (const task of await plansWithoutPerson(open, workspaceId, waiting))
    if (task.phase === 'generate')
      await open.deleteFrom('tasks').where('id', '=', task.id).execute();
    else
      await changeTask(
        open,
        task,
        { status: 'needs_approval', waiting: false, user_id: null, device_id: null },
        { kind: 'needs_approval', note: LEFT },
      );

  const planned = await open
    .selectFrom('schedules')
    .select(['id', 'site_id', 'user_id'])
    .where('workspace_id', '=', workspaceId)
    .where('user_id', 'is not', null)
    .where('status', '=', 'active')
    .execute();
  for (const { id } of await plansWithoutPerson(open, workspaceId, planned))
    await open
      .updateTable('schedules')
      .set((row) => ({ status: 'paused', revision: row('revision', '+', 1) }))
      .where('id', '=', id)
      .execute();
}
