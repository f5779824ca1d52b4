import { CLOSED, IN_REVIEW } from '../../shared/cloud/index.ts';
import type { Database } from '../database/index.ts';

/** The backups of a person that open Actions name, or will name when the work on them is cut off now. */
export async function waysBack(database: Database, userId: string) {
  const attempts = await database
    .selectFrom('task_attempts')
    .innerJoin('tasks', 'tasks.id', 'task_id')
    .select(['title', 'status', 'live', 'backup', 'ended_at'])
    .where('task_attempts.user_id', '=', userId)
    .where('status', 'not in', CLOSED)
    .where((attempt) =>
      attempt.or([attempt('live', 'is not', null), attempt('ended_at', 'is', null)]),
    )
    .execute();
  const known = new Map<string, { action: string; isReviewed: boolean }>();
  for (const { title, status, live, backup, ended_at } of attempts)
    for (const needed of [live?.backup, ended_at ? undefined : backup])
      if (needed)
        known.set(needed.folder, { action: title, isReviewed: IN_REVIEW.includes(status) });
  return [...known].map(([folder, action]) => ({ folder, ...action }));
}
