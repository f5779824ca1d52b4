import { sql } from 'kysely';
import type { AwayComputer } from '../../shared/cloud/index.ts';
import { computersOf, moveScheduled, obstacleTo } from '../actions/index.ts';
import { type Database, transaction } from '../database/index.ts';
import type { Sendable } from '../http/route.ts';
import { readAccess } from '../rights/index.ts';
import { type Former, type Successor, takeOverAgent } from '../website-agents/index.ts';

/** Those that a person sees, and whether they may change work there. */
type Sites = ReadonlyMap<string, { canManage: boolean }>;

const managedIn = (sites: Sites) =>
  [...sites].flatMap(([id, { canManage }]) => (canManage ? [id] : []));

/** What repeats on a computer for those websites, alone or beside other runners. */
const schedulesOn = (
  database: Database,
  { userId, deviceId }: Required<Former>,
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

/**
 * The person's own computers that nobody has heard of for a while, and those of everybody who has left the workspace, with
 * what is set to run there.
 */
export async function awayComputers(
  database: Database,
  { workspaceId, userId }: { workspaceId: string; userId: string },
  sites: Sites,
): Promise<Sendable<AwayComputer>[]> {
  const computers = await computersOf(database, workspaceId);
  const found = await Promise.all(
    computers.map(async ({ user_id, device_id, name, seen_at }) => {
      const computer = { userId: user_id, deviceId: device_id };
      const isOwn = user_id === userId;
      const isThere = isOwn
        ? obstacleTo([{ ...computer, selection: null }], computers)?.reason !== 'away'
        : await readAccess(database, workspaceId, user_id);
      if (isThere) return [];
      const { person, schedules } = await schedulesOn(database, computer, managedIn(sites))
        .select(({ fn, selectFrom }) => [
          fn.countAll<number>().as('schedules'),
          selectFrom('users').select('name').where('id', '=', user_id).as('person'),
        ])
        .where('status', '=', 'active')
        .where('next_due', 'is not', null)
        .executeTakeFirstOrThrow();
      const told = { ...computer, name, seen_at, schedules: Number(schedules) };
      return [isOwn || !person ? told : { ...told, left: person }];
    }),
  );
  return found.flat().filter(({ schedules }) => schedules);
}

/** Has a computer do all that repeats on a former one, also what is paused and what still waits there. */
export async function takeOverSchedules(
  database: Database,
  sites: Sites,
  successor: Successor,
  former: Required<Former>,
) {
  const schedules = await schedulesOn(database, former, managedIn(sites))
    .select(['schedules.id', 'schedules.site_id', 'agent_id'])
    .execute();
  // Each by itself, as others may save them at this moment.
  for (const { id, site_id: siteId, agent_id: agentId } of schedules)
    if (agentId) await takeOverAgent(database, { siteId, agentId }, successor, former);
    else await takeOverSchedule(database, id, successor, former);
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
