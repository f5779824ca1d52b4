import { type Database, transaction } from '../database/index.ts';
import { failAttempt } from './attempts.ts';
import { changeTask, lockedTask } from './tasks.ts';

const RESTORED =
  'The service was restored from a backup, and this may have been done since. Look at the website, then retry.';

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
    await failAttempt(database, attempt, { error: RESTORED, canceled: false });
  const waiting = await database
    .selectFrom('tasks')
    .select('id')
    .where('waiting', '=', true)
    .execute();
  for (const { id } of waiting)
    await transaction(database, async (open) => {
      const aside = { status: 'backlog', waiting: false, error: RESTORED } as const;
      await changeTask(open, await lockedTask(open, id), aside, {
        kind: 'backlog',
        note: RESTORED,
      });
    });
  return taken.length + waiting.length;
}
