import { sql } from 'kysely';
import type { AwayComputer } from '../../shared/cloud/index.ts';
import { computersOf, moveScheduled, obstacleTo } from '../actions/index.ts';
import { type Database, transaction } from '../database/index.ts';
import type { Sendable } from '../http/route.ts';
import { plansWithoutPerson } from '../rights/index.ts';
import { type Former, type Successor, takeOverAgent } from '../website-agents/index.ts';

/** Those that a person sees, and whether they may change work there. */
type Sites = ReadonlyMap<string, { canManage: boolean }>;

const managedIn = (sites: Sites) =>
  [...sites].flatMap(([id, { canManage }]) => (canManage ? [id] : []));

type Caller = Pick<Successor, 'workspaceId' | 'userId'>;

/**
 * What repeats on those websites and a person may take over from a computer, by that computer: all of their own ones, alone or
 * beside other runners, and of a colleague’s what nobody may do any more.
 */
async function toTakeOver(
  database: Database,
  { workspaceId, userId }: Caller,
  siteIds: readonly string[],
) {
  const schedules = await database
    .selectFrom('schedules')
    .leftJoin('site_agents', 'site_agents.id', 'site_agent_id')
    .select(['schedules.id', 'schedules.site_id', 'user_id', 'device_id', 'status', 'next_due'])
    .select(['agent_id', 'runner_policy'])
    .where(sql<boolean>`schedules.site_id = any(${siteIds}::uuid[])`)
    .where(sql<boolean>`connected is not false`)
    .execute();
  const orphaned = await plansWithoutPerson(database, workspaceId, schedules);
  return (former: Required<Former>) =>
    schedules.filter((schedule) => {
      const { user_id, device_id, agent_id, runner_policy } = schedule;
      const runners = agent_id
        ? (runner_policy?.runners ?? [])
        : [{ userId: user_id, deviceId: device_id }];
      return (
        (former.userId === userId || orphaned.has(schedule)) &&
        runners.some((one) => one.userId === former.userId && one.deviceId === former.deviceId)
      );
    });
}

/** The person's own computers that nobody has heard of for a while, and those of colleagues who have lost websites. */
export async function awayComputers(
  database: Database,
  caller: Caller,
  sites: Sites,
): Promise<Sendable<AwayComputer>[]> {
  const computers = await computersOf(database, caller.workspaceId);
  const setToRunOn = await toTakeOver(database, caller, managedIn(sites));
  const found = await Promise.all(
    computers.map(async ({ user_id: userId, device_id: deviceId, name, seen_at }) => {
      const computer = { userId, deviceId };
      const isOwn = userId === caller.userId;
      const obstacle = obstacleTo([{ ...computer, selection: null }], computers);
      const schedules = setToRunOn(computer).filter(
        ({ status, next_due }) => status === 'active' && next_due,
      ).length;
      if (!schedules || (isOwn && obstacle?.reason !== 'away')) return [];
      const told = { ...computer, name, seen_at, schedules };
      if (isOwn) return [told];
      const { name: left } = await database
        .selectFrom('users')
        .select('name')
        .where('id', '=', userId)
        .executeTakeFirstOrThrow();
      return [{ ...told, left }];
    }),
  );
  return found.flat();
}

/** Has a computer do all that repeats on a former one, also what is paused and what still waits there. */
export async function takeOverSchedules(
  database: Database,
  sites: Sites,
  successor: Successor,
  former: Required<Former>,
) {
  const schedules = (await toTakeOver(database, successor, managedIn(sites)))(former);
  // Each by itself, as others may save them at this moment.
  for (const { id, site_id: siteId, agent_id: agentId } of schedules)
    if (agentId) await takeOverAgent(database, { siteId, agentId }, successor, former);
    else await takeOverSchedule(database, id, successor, former);
  const remaining = (await toTakeOver(database, successor, [...sites.keys()]))(former);
  const left = await database
    .selectFrom('websites')
    .select('name')
    .where(sql<boolean>`id = any(${remaining.map(({ site_id }) => site_id)}::uuid[])`)
    .orderBy('name')
    .execute();
  return { models: [...successor.missing], left: left.map(({ name }) => name) };
}

const takeOverSchedule = (
  database: Database,
  id: string,
  { userId, deviceId, aiFor }: Successor,
  former: Required<Former>,
) =>
  transaction(database, async (open) => {
    const known = await open
      .selectFrom('schedules')
      .selectAll()
      .where('id', '=', id)
      .where('user_id', '=', former.userId)
      .where('device_id', '=', former.deviceId)
      .forUpdate()
      .executeTakeFirst();
    if (!known?.selection) return;
    const selection = aiFor(known.selection);
    await moveScheduled(open, known, { userId, deviceId, selection });
    await open
      .updateTable('schedules')
      .set({
        user_id: userId,
        device_id: deviceId,
        selection: JSON.stringify(selection),
        revision: known.revision + 1,
      })
      .where('id', '=', id)
      .execute();
  });
