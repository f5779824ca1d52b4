import { sql } from 'kysely';
import type { AwayComputer } from '../../shared/cloud/index.ts';
import { computersOf, moveScheduled, obstacleTo } from '../actions/index.ts';
import { type Database, transaction } from '../database/index.ts';
import type { Sendable } from '../http/route.ts';
import { type Successor, takeOverAgent } from '../website-agents/index.ts';

/** Those that a person sees, and whether they may change work there. */
type Sites = ReadonlyMap<string, { canManage: boolean }>;

const managedIn = (sites: Sites) =>
  [...sites].flatMap(([id, { canManage }]) => (canManage ? [id] : []));

/** What repeats on one computer of a person for those websites, alone or beside other runners. */
const schedulesOn = (
  database: Database,
  { userId, deviceId }: { userId: string; deviceId: string },
  siteIds: readonly string[],
) =>
  database
    .selectFrom('schedules')
    .leftJoin('site_agents', 'site_agents.id', 'site_agent_id')
    .where(sql<boolean>`schedules.site_id = any(${siteIds}::uuid[])`)
    .where((row) =>
      row.or([
        row.and([
          row('kind', '!=', 'agent'),
          row('user_id', '=', userId),
          row('device_id', '=', deviceId),
        ]),
        row.and([
          row('connected', '=', true),
          sql<boolean>`runner_policy @> ${JSON.stringify({ runners: [{ userId, deviceId }] })}`,
        ]),
      ]),
    );

/** The person's computers that nobody has heard of for a while, with what would run there on those websites. */
export async function awayComputers(
  database: Database,
  { workspaceId, userId }: { workspaceId: string; userId: string },
  sites: Sites,
): Promise<Sendable<AwayComputer>[]> {
  const computers = await computersOf(database, workspaceId);
  const away = computers.filter(({ user_id, device_id: deviceId }) => {
    const worker = { userId, deviceId, selection: null };
    return user_id === userId && obstacleTo([worker], computers)?.reason === 'away';
  });
  const found = await Promise.all(
    away.map(async ({ device_id, name, seen_at }) => {
      const computer = { userId, deviceId: device_id };
      const { schedules } = await schedulesOn(database, computer, managedIn(sites))
        .select(({ fn }) => fn.countAll<number>().as('schedules'))
        .where('status', '=', 'active')
        .where('next_due', 'is not', null)
        .executeTakeFirstOrThrow();
      return { device_id, name, seen_at, schedules: Number(schedules) };
    }),
  );
  return found.filter(({ schedules }) => schedules);
}

/** Has another computer of a person do all that repeats on their former one, also what is paused and what still waits there. */
export async function takeOverSchedules(
  database: Database,
  sites: Sites,
  successor: Successor,
  from: string,
) {
  const former = { userId: successor.userId, deviceId: from };
  const schedules = await schedulesOn(database, former, managedIn(sites))
    .select(['schedules.id', 'schedules.site_id', 'agent_id'])
    .execute();
  // Each by itself, as others may save them at this moment.
  for (const { id, site_id: siteId, agent_id: agentId } of schedules)
    if (agentId) await takeOverAgent(database, { siteId, agentId }, successor, from);
    else await takeOverSchedule(database, id, successor, from);
  const left = await database
    .selectFrom('websites')
    .select('name')
    .where('id', 'in', schedulesOn(database, former, [...sites.keys()]).select('schedules.site_id'))
    .orderBy('name')
    .execute();
  return { models: [...successor.missing], left: left.map(({ name }) => name) };
}

const takeOverSchedule = (
  database: Database,
  id: string,
  { userId, deviceId, aiFor }: Successor,
  from: string,
) =>
  transaction(database, async (open) => {
    const known = await open
      .selectFrom('schedules')
      .selectAll()
      .where('id', '=', id)
      .where('user_id', '=', userId)
      .where('device_id', '=', from)
      .forUpdate()
      .executeTakeFirst();
    if (!known?.selection) return;
    const selection = aiFor(known.selection);
    await moveScheduled(open, known, { userId, deviceId, selection });
    const moved = { device_id: deviceId, selection: JSON.stringify(selection) };
    await open
      .updateTable('schedules')
      .set({ ...moved, revision: known.revision + 1 })
      .where('id', '=', id)
      .execute();
  });
