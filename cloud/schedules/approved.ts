import { isDeepStrictEqual } from 'node:util';
import { demandApproved, type Task, taskOf } from '../actions/index.ts';
import type { Database, Row } from '../database/index.ts';
import { changedElsewhere, Refusal } from '../http/refusal.ts';
import { demandRead, scheduledSkill } from '../skills/index.ts';
import { agentOrder } from '../website-agents/index.ts';

type Schedule = Row<'schedules'>;
type Target = { kind: 'skill' | 'task'; id: string };

const ORDER = ['title', 'details', 'acceptance', 'risks'] as const;
const orderOf = (task: Task) => Object.fromEntries(ORDER.map((name) => [name, task[name]]));

interface Saving {
  workspaceId: string;
  siteId: string;
  /** The schedule as it was; none for a new one. */
  known: Schedule | undefined;
  /** Whose computer will do the work. */
  worker: string | null;
  userId: string;
  byAgent: boolean;
  /** To another computer: nobody was shown what it does now. */
  onlyMoves: boolean;
  /** Of the Action, as the person was shown it. */
  readRevision: number | undefined;
}

/**
 * What a schedule may run from now on. Only the person whose computer does the work approves that, by saving it: a
 * colleague changes the time, an agent plans what was approved already, and whoever only moves it to another computer of
 * theirs approves nothing.
 */
export async function approvedBySaving(
  open: Database,
  { kind, id }: Target,
  saving: Saving,
): Promise<Schedule['approved']> {
  const { workspaceId, siteId, known, worker, userId, byAgent, onlyMoves, readRevision } = saving;
  const isSame = known && (known.task_id ?? known.skill_id) === id;
  if (worker !== userId || ((byAgent || onlyMoves) && isSame))
    // What a colleague has approved holds on their own computers alone.
    return known?.user_id === worker ? known.approved : null;
  if (kind === 'skill') {
    const skill = await scheduledSkill(open, { siteId, skillId: id });
    await demandRead(open, { workspaceId, siteId, workerId: userId }, skill?.unreadOf);
    return skill?.order ?? null;
  }
  const task = await taskOf(open, id);
  if (byAgent) await demandApproved(open, task, userId);
  if ((readRevision ?? task.revision) !== task.revision) throw changedElsewhere('Action');
  return { id, ...orderOf(task) };
}

/** Refuses to run what differs from that. */
export async function demandAsApproved(open: Database, schedule: Schedule): Promise<void> {
  const order = await orderOfRun(open, schedule);
  const isSame = Object.entries(order).every(([name, value]) =>
    isDeepStrictEqual(schedule.approved?.[name], value),
  );
  if (!isSame)
    throw new Refusal(
      409,
      'This run was left out: what it does was changed since the person whose computer runs it approved it. They can read it, and then save this schedule again.',
    );
}

/** A later version counts as approved where that person has written it, or we have. */
async function orderOfRun(open: Database, schedule: Schedule) {
  const { skill_id, task_id, site_agent_id, site_id, user_id } = schedule;
  if (site_agent_id) return agentOrder(open, site_agent_id);
  if (task_id) return { id: task_id, ...orderOf(await taskOf(open, task_id)) };
  const skill = skill_id && (await scheduledSkill(open, { siteId: site_id, skillId: skill_id }));
  if (!skill) return {};
  const { version, ...settings } = skill.order;
  return skill.isOurs || skill.authorId === user_id ? settings : skill.order;
}

/** The same where that person approves an Action, or writes its order, on its page. */
export const approveInSchedules = (database: Database, task: Task, userId: string) =>
  database
    .updateTable('schedules')
    .set({ approved: JSON.stringify({ id: task.id, ...orderOf(task) }) })
    .where('task_id', '=', task.id)
    .where('user_id', '=', userId)
    .where('kind', '=', 'saved')
    .execute();
