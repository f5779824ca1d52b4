import { nextRun } from '../base/recurrence.ts';
import type { Database } from '../database/index.ts';

/** What was due between a backup and its restore may have been done. Answers how many schedules wait for their next run. */
export async function skipMissedRuns(database: Database, now = new Date()): Promise<number> {
  const missed = await database
    .selectFrom('schedules')
    .selectAll()
    .where('status', '=', 'active')
    .where('next_due', '<=', now)
    .execute();
  for (const schedule of missed)
    await database
      .updateTable('schedules')
      .set({
        next_due: nextRun(schedule, now),
        last_error: 'This run was left out: the service was restored from a backup.',
      })
      .where('id', '=', schedule.id)
      .execute();
  return missed.length;
}
