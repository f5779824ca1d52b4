import { type ExpressionBuilder, sql } from 'kysely';
import type { z } from 'zod';
import type { attemptRequests } from '../../shared/cloud/index.ts';
import { type Database, isSamePlace, type Tables } from '../database/index.ts';
import { leftBehind, restoring, touching } from '../website-server/index.ts';
import { LONGEST_ABSENCE } from './abandoned.ts';

/** A person's computer that asks for work. */
export interface Asking {
  workspaceId: string;
  userId: string;
  /** The websites on which the person may work. */
  workable: readonly string[];
  claim: z.infer<typeof attemptRequests.claim.body>;
}

type Waiting = ExpressionBuilder<Tables, 'tasks'>;

/** The work begins on a copy of the website, which not every computer can have. */
export const beginsOnCopy = sql<boolean>`(tasks.phase = 'prepare' and coalesce(tasks.delivery->>'mode', '') like 'local-%')`;

/** Another one than the Action's own where the work is tried first. */
export const changedWebsite = sql<string>`coalesce((tasks.delivery->>'targetSiteId')::uuid, tasks.site_id)`;

/**
 * The Actions that a computer may take up now, in the order in which it does: what people have approved before looks at
 * websites, and what has waited longest first.
 */
export function claimable(open: Database, asking: Asking) {
  const { workspaceId, userId, workable, claim } = asking;
  const { deviceId, siteId, assessmentId, capabilities } = claim;
  let waiting = open
    .selectFrom('tasks')
    .selectAll()
    .where('workspace_id', '=', workspaceId)
    .where('user_id', '=', userId)
    .where('waiting', '=', true)
    .where('site_id', 'in', workable)
    .where(({ or, eb }) => or([eb('device_id', 'is', null), eb('device_id', '=', deviceId)]))
    .where((task) => task.or([task('phase', '!=', 'execute'), isUndisturbed(open, task)]))
    .where((task) =>
      task.not(task.and([task('phase', '=', 'prepare'), beginsElsewhere(task, asking)])),
    )
    .where((task) => task.not(hasItsAiElsewhere(task, asking)))
    .where((task) => task.not(isAtLimit(task, asking)));
  if (siteId) waiting = waiting.where('site_id', '=', siteId);
  if (assessmentId)
    waiting = waiting.where('id', '=', assessmentId).where('phase', '=', 'generate');
  waiting = waiting
    .orderBy(({ eb }) => eb('phase', '=', 'generate'))
    .orderBy('queued_at')
    .orderBy('id');
  if (claim.keepsCopies === false) waiting = waiting.where((task) => task.not(beginsOnCopy));
  if (!capabilities.includes('agent-source'))
    waiting = waiting.where(({ eb, ref }) => eb(ref('source', '->>').key('kind'), '!=', 'agent'));
  return waiting;
}

/** Nobody else changes its website or brings it back, and nothing runs there that its computer has left. */
const isUndisturbed = (open: Database, { and, not, exists, selectFrom }: Waiting) =>
  and([
    not(
      exists(
        selectFrom('task_attempts')
          .select('task_attempts.id')
          .where(isSamePlace(sql.ref('task_attempts.site_id'), changedWebsite))
          .where('ended_at', 'is', null)
          .where('task_attempts.phase', '=', 'execute'),
      ),
    ),
    not(exists(leftBehind(open).select('server_commands.id').where(touching(changedWebsite)))),
    not(exists(restoring(open, changedWebsite))),
  ]);

/** The person's other computers that have been there lately. */
const others = ({ selectFrom }: Waiting, { workspaceId, userId, claim }: Asking) =>
  selectFrom('runner_devices as other')
    .select('other.device_id')
    .where('other.workspace_id', '=', workspaceId)
    .where('other.user_id', '=', userId)
    .where('other.device_id', '!=', claim.deviceId)
    .where('other.seen_at', '>', new Date(Date.now() - LONGEST_ABSENCE));

/** It begins on a website that only the person's other computer has. */
const beginsElsewhere = (task: Waiting, asking: Asking) =>
  task.exists(
    others(task, asking)
      .innerJoin('workflow_setups', (join) =>
        join
          .onRef('other.user_id', '=', 'workflow_setups.user_id')
          .onRef('other.device_id', '=', 'workflow_setups.device_id'),
      )
      .whereRef('workflow_setups.site_id', '=', 'tasks.site_id')
      .where('state', '=', 'active')
      .where(sql<string>`workflow_setups.target->>'mode'`, 'like', 'local-%'),
  );

/**
 * This computer lacks its AI, and another one of the person has it. Where none has, an attempt says so. The rounds of a
 * website's agent have runners of their own.
 */
const hasItsAiElsewhere = (task: Waiting, asking: Asking) =>
  task.and([
    task('device_id', 'is', null),
    task('phase', '!=', 'generate'),
    task.not(offersModel(sql`${JSON.stringify(asking.claim.models ?? {})}::jsonb`)),
    task.exists(others(task, asking).where(offersModel(sql.ref('other.models')))),
  ]);

/** This computer’s account for its AI has used up what it may. */
const isAtLimit = ({ exists, selectFrom }: Waiting, { workspaceId, userId, claim }: Asking) =>
  exists(
    selectFrom('runner_devices')
      .select('runner_devices.device_id')
      .where('runner_devices.workspace_id', '=', workspaceId)
      .where('runner_devices.user_id', '=', userId)
      .where('runner_devices.device_id', '=', claim.deviceId)
      .where(sql<boolean>`(limits->>(tasks.selection->>'provider'))::timestamptz > now()`),
  );

/** As far as the computer has told. */
const offersModel = (models: ReturnType<typeof sql>) =>
  sql<boolean>`coalesce((${models} -> (tasks.selection->>'provider')) @> to_jsonb(tasks.selection->>'model'), true)`;
