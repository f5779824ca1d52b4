import { type Expression, type ExpressionBuilder, type SqlBool, sql } from 'kysely';
import { type Database, isSamePlace, type Tables } from '../../database/index.ts';
import { Refusal } from '../../http/refusal.ts';
import type { Services } from '../../http/route.ts';
import { leaseStart } from '../../website-server/index.ts';
import type { Task } from '../task/tasks.ts';
import { returnUndone } from '../task/undone-by-restore.ts';
import {
  INTERRUPTED,
  LONGEST_ABSENCE,
  releaseAbandoned,
  releaseFromConversations,
  SILENT,
} from './abandoned.ts';
import { type Asking, type Claiming, changedWebsite, claimable, isUntold } from './claimable.ts';
import { stopAttempt } from './end-attempt.ts';

export type Parts = Pick<Services, 'database'> & {
  servers: Pick<Services['servers'], 'endLapsed' | 'visit'>;
};

/** Work whose computer stays away, and what a computer has left behind that is idle now; and what somebody has undone. */
export async function endLapsedAttempts(parts: Parts, idle?: Claiming) {
  const gone = new Date(Date.now() - LONGEST_ABSENCE);
  await endAttempts(parts, (attempt) => {
    const isGone = attempt('seen_at', '<', gone);
    if (!idle) return isGone;
    const isInVain = [isGone, leftBy(idle, attempt), isInTheWay(parts.database, idle, attempt)];
    return attempt.and([attempt.not(isUntold(idle.claim)), attempt.or(isInVain)]);
  });
  await releaseAbandoned(parts.database);
  await releaseFromConversations(parts.database);
  await returnUndone(parts.database);
}

/** The computer may only sleep, so its work goes on until somebody needs its Action or its website. */
export const endSilentAttempts = (
  parts: Parts,
  held: { taskId: string } | { siteId: string },
): Promise<void> =>
  endAttempts(parts, (attempt) =>
    attempt.and([
      attempt('seen_at', '<', leaseStart()),
      'taskId' in held
        ? attempt('task_id', '=', held.taskId)
        : isSamePlace(sql.ref('task_attempts.site_id'), held.siteId),
    ]),
  );

/** When the computer that has the Action in hand was last heard of, where that is longer ago than its lease. */
export async function silenceOf(
  database: Database,
  { id }: Pick<Task, 'id'>,
): Promise<Date | undefined> {
  const attempt = await database
    .selectFrom('task_attempts')
    .select('seen_at')
    .where('task_id', '=', id)
    .where('ended_at', 'is', null)
    .where('seen_at', '<', leaseStart())
    .executeTakeFirst();
  return attempt?.seen_at;
}

type OpenAttempt = ExpressionBuilder<Tables, 'task_attempts'>;

async function endAttempts(parts: Parts, which: (attempt: OpenAttempt) => Expression<SqlBool>) {
  const { database, servers } = parts;
  const since = leaseStart();
  const lapsed = await database
    .selectFrom('task_attempts')
    .selectAll()
    .where('ended_at', 'is', null)
    .where(which)
    .execute();
  for (const attempt of lapsed) {
    const error = attempt.seen_at < since ? SILENT : INTERRUPTED;
    const why = { error, canceled: false, wasCutOff: true };
    await stopAttempt(parts, attempt, why).catch((reason) => {
      if (!(reason instanceof Refusal)) throw reason;
    });
  }
  const runs = lapsed.flatMap(({ run_id }) => run_id ?? []);
  if (!runs.length) return;
  await database.deleteFrom('project_runs').where('id', 'in', runs).execute();
  // A command that waits for the rest of its input would wait for ever; the others come to their end.
  servers.endLapsed();
}

/** It is silent, and only for that an Action of the computer that asks can't begin on the same website. */
const isInTheWay = (open: Database, asking: Asking, attempt: OpenAttempt) =>
  attempt.and([
    attempt('seen_at', '<', leaseStart()),
    attempt('task_attempts.phase', '=', 'execute'),
    attempt.exists(
      claimable(open, asking)
        .clearSelect()
        .select('tasks.id')
        .where('tasks.phase', '=', 'execute')
        .where(isSamePlace(changedWebsite, sql.ref('task_attempts.site_id'))),
    ),
  ]);

/** Another start of the app under the same device id is another computer, unless it is known to have ended on this one. */
function leftBy(
  { userId, claim: { deviceId, startId, formerStartId } }: Pick<Claiming, 'userId' | 'claim'>,
  attempt: OpenAttempt,
) {
  const own = attempt.and([
    attempt('start_id', '=', startId),
    // What has not begun is still on its way to the computer.
    attempt('message_id', 'is not', null),
  ]);
  return attempt.and([
    attempt.and({ user_id: userId, device_id: deviceId }),
    formerStartId ? attempt.or([own, attempt('start_id', '=', formerStartId)]) : own,
  ]);
}
