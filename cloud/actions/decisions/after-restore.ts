import { type Database, transaction } from '../../database/index.ts';
import { failAttempt } from '../computers/end-attempt.ts';
import { lockedTask } from '../task/tasks.ts';
import { setAside } from './ordered.ts';

const NOTE =
  'The service was restored from a backup, and this may have been done since. Look at the website, then retry.';

/** The setting that tells since when the database is another one than people's lists come from. */
export const RESTORED = 'restored-at';

/**
 * After a restore, nobody knows what was done since the backup: what waited for a computer lies in the backlog, and what
 * one had taken up has stopped. Answers how many Actions there are.
 */
export async function setAsideAfterRestore(database: Database): Promise<number> {
  const taken = await database
    .selectFrom('task_attempts')
    .selectAll()
    .where('ended_at', 'is', null)
    .execute();
  for (const attempt of taken)
    await failAttempt(database, attempt, { error: NOTE, canceled: false });
  const waiting = await database
    .selectFrom('tasks')
    .select('id')
    .where('waiting', '=', true)
    .execute();
  for (const { id } of waiting)
    await transaction(database, async (open) =>
      setAside(open, await lockedTask(open, id), { note: NOTE, error: NOTE }),
    );
  const value = new Date().toISOString();
  await database
    .insertInto('service_settings')
    .values({ name: RESTORED, value })
    .onConflict((conflict) => conflict.column('name').doUpdateSet({ value }))
    .execute();
  return taken.length + waiting.length;
}
