import { sql } from 'kysely';
import type { ScheduleObstacle } from '../../../shared/cloud/index.ts';
import type { AiSelection } from '../../../shared/runs/index.ts';
import type { Database } from '../../database/index.ts';
import { LONGEST_ABSENCE } from './abandoned.ts';
import { type Computer, hasModel, limitOf } from './computers.ts';

/** A look at a website that has not ended. Whoever began it sees it among the Actions until then. */
export const IS_LOOK_UNDER_WAY = sql<boolean>`(
  phase = 'generate' and tasks.status in ('queued', 'in_progress') and error is null
)`;

/** The newest run of each schedule, as its Action stands now; and the last that has failed, until one has succeeded. */
export async function latestRuns(database: Database, schedules: readonly string[]) {
  if (!schedules.length) return new Map<string, never>();
  const runs = database
    .selectFrom('schedule_runs')
    .innerJoin('tasks', 'tasks.id', 'task_id')
    .distinctOn('schedule_id')
    .select(['schedule_id', 'tasks.id', 'tasks.status', 'error', 'tasks.user_id', 'waiting'])
    .where('schedule_id', 'in', schedules)
    .orderBy('schedule_id')
    .orderBy('due_at', 'desc');
  const latest = await runs.execute();
  const ended = await runs
    .where(({ or, eb }) => or([hasFailed, eb('tasks.status', 'in', SUCCEEDED)]))
    .select(hasFailed.as('failed'))
    .execute();
  return new Map(
    latest.map(({ schedule_id, ...run }) => {
      const end = ended.find((other) => other.schedule_id === schedule_id && other.failed);
      const failure = end ? { id: end.id, error: end.error } : null;
      return [schedule_id, { ...run, failure }];
    }),
  );
}

type Run = ReturnType<Awaited<ReturnType<typeof latestRuns>>['get']>;

/** As a schedule tells of them. */
export const toldOf = (run: Run) => ({
  last_run: run ? { id: run.id, status: run.status, error: run.error } : null,
  failure: run?.failure ?? null,
});

const hasFailed = sql<boolean>`(tasks.error is not null or tasks.status = 'impossible')`;
const SUCCEEDED = ['review_staging', 'ready_for_review', 'complete'] as const;

interface Runner {
  userId: string | null;
  deviceId: string | null;
  selection: AiSelection | null;
}

/** What keeps all of these from work that is due; told of the first. */
export function obstacleTo(
  runners: readonly Runner[],
  computers: readonly Computer[],
  now = new Date(),
): ScheduleObstacle | null {
  const obstacles = runners.map(({ userId, deviceId, selection }): ScheduleObstacle | null => {
    const computer = computers.find(
      ({ user_id, device_id }) => user_id === userId && device_id === deviceId,
    );
    if (!computer) return { reason: 'away', computer: '' };
    const { name, seen_at } = computer;
    // A reply that is being written keeps it from asking for work.
    if (+now - +seen_at > LONGEST_ABSENCE)
      return { reason: 'away', computer: name, time: seen_at.toISOString() };
    if (selection && !hasModel(computer, selection)) return { reason: 'no-ai', computer: name };
    if (selection && computer.ended[selection.provider])
      return { reason: 'no-ai', isAccount: true, computer: name };
    const limit = selection && limitOf(computer, selection, now);
    return limit ? { reason: 'limit', computer: name, time: limit } : null;
  });
  return obstacles.includes(null) ? null : (obstacles[0] ?? null);
}
