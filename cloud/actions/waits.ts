import { sql } from 'kysely';
import { localRoute } from '../../shared/cloud/index.ts';
import { type Database, isSamePlace } from '../database/index.ts';
import { type Access, atLeast, readAccess } from '../rights/index.ts';
import { closedWebsites } from '../team/handed-over.ts';
import { leftBehind, presentAccesses, restoring, touching } from '../website-server/index.ts';
import type { Attempt } from './attempts.ts';
import { changedWebsite, claimable } from './claimable.ts';
import { type Computer, computersOf, hasModel, isOnline, limitOf } from './computers.ts';
import type { Task } from './tasks.ts';

/** Whose computer takes an Action up next, and what keeps it from that. */
export async function waitsFor(database: Database, task: Task, viewerId: string) {
  const { workspace_id, user_id, device_id, selection, waiting } = task;
  if (!waiting || !user_id) return;
  const person = await database
    .selectFrom('users')
    .select('name')
    .where('id', '=', user_id)
    .executeTakeFirstOrThrow();
  const theirs = (await computersOf(database, workspace_id))
    .filter((one) => one.user_id === user_id && (!device_id || one.device_id === device_id))
    .sort((one, other) => +other.seen_at - +one.seen_at);
  const beginsOnCopy = task.phase === 'prepare' && localRoute(task.delivery?.mode);
  if (beginsOnCopy && theirs.length && !theirs.some(({ keeps_copies }) => keeps_copies))
    return { person: person.name, isOwn: user_id === viewerId, reason: 'copy' as const };
  // Where none has it, one of them takes the Action up and says so. The one that began with it is there last.
  const able = theirs.filter(
    (one) => (!selection || hasModel(one, selection)) && (!beginsOnCopy || one.keeps_copies),
  );
  const computer =
    able.find((one) => !selection || !limitOf(one, selection)) ?? able[0] ?? theirs[0];
  const until = computer && selection && limitOf(computer, selection);
  const isOn = computer !== undefined && isOnline(computer, new Date());
  return {
    person: person.name,
    isOwn: user_id === viewerId,
    ...(computer && { computer: computer.name }),
    ...((until && { reason: 'limit' as const, until }) ??
      (await onWebsite(database, task, viewerId)) ??
      (computer && (await onComputer(database, task, { ...computer, isOn }, viewerId)))),
  };
}

/** What has to end on the website before anything else changes it. */
async function onWebsite(database: Database, task: Task, viewerId: string) {
  const { phase, site_id, delivery, workspace_id } = task;
  if (phase !== 'execute') return;
  const site = delivery?.targetSiteId ?? site_id;
  const left = await leftBehind(database)
    .select(['server_commands.id', 'server_commands.workspace_id'])
    .where(touching(site))
    .execute();
  if (left.length) {
    const access = await readAccess(database, workspace_id, viewerId);
    const own = left.filter((command) => command.workspace_id === workspace_id);
    const commands = access?.manages ? own.map(({ id }) => id) : [];
    return { reason: 'command' as const, ...(commands.length && { commands }) };
  }
  const restore = await restoring(database, site).executeTakeFirst();
  if (restore) return { reason: 'restore' as const };
  const attempt = await openAttempts(database)
    .where(isSamePlace(sql.ref('task_attempts.site_id'), site))
    .where('task_attempts.phase', '=', 'execute')
    .executeTakeFirst();
  return attempt && forActions(database, [attempt], viewerId);
}

/** Whether other work waits for the attempt's computer, or for the website that it changes. */
export const holdsUpOthers = async (database: Database, attempt: Attempt): Promise<boolean> =>
  (await database
    .selectFrom('tasks')
    .select('id')
    .where('waiting', '=', true)
    .where(({ or, and, eb }) =>
      or([
        and([
          eb('user_id', '=', attempt.user_id),
          or([eb('device_id', 'is', null), eb('device_id', '=', attempt.device_id)]),
        ]),
        ...(attempt.phase === 'execute'
          ? [and([eb('phase', '=', 'execute'), isSamePlace(changedWebsite, attempt.site_id)])]
          : []),
      ]),
    )
    .limit(1)
    .executeTakeFirst()) !== undefined;

/** A computer works on one Action at a time, and takes none up while it writes replies. */
async function onComputer(
  database: Database,
  task: Task,
  { isOn, ...computer }: Computer & { isOn: boolean },
  viewerId: string,
) {
  const { user_id, device_id } = computer;
  const attempt = await openAttempts(database)
    .where('task_attempts.user_id', '=', user_id)
    .where('task_attempts.device_id', '=', device_id)
    .executeTakeFirst();
  const queue = isOn ? await queueBefore(database, task, computer) : [];
  if (attempt && isOn) return forActions(database, [attempt, ...queue], viewerId);
  const reply = await presentAccesses(database)
    .where('user_id', '=', user_id)
    .where('chat_id', 'is not', null)
    .where(({ and, not, exists, selectFrom, ref }) =>
      and([
        not(
          exists(
            selectFrom('task_attempts')
              .select('task_attempts.id')
              .whereRef('run_id', '=', 'project_runs.id'),
          ),
        ),
        // Whose computer has left a command is over.
        not(
          exists(
            leftBehind(database)
              .select('server_commands.id')
              .where('server_commands.run_id', '=', ref('project_runs.id')),
          ),
        ),
      ]),
    )
    .limit(1)
    .executeTakeFirst();
  if (reply) return { reason: 'replies' as const };
  const [next, ...others] = queue;
  if (next) return forActions(database, [next, ...others], viewerId);
  return isOn ? { reason: 'moment' as const } : undefined;
}

/** What the computer takes up earlier: one Action of each workspace in turn, first where it has not asked for longest. */
async function queueBefore(database: Database, { id }: Task, computer: Computer) {
  const { user_id, device_id } = computer;
  const workspaces = await database
    .selectFrom('runner_devices')
    .select('workspace_id')
    .where('user_id', '=', user_id)
    .where('device_id', '=', device_id)
    .where('workspace_id', 'in', ({ selectFrom }) =>
      selectFrom('tasks')
        .select('tasks.workspace_id')
        .where('tasks.user_id', '=', user_id)
        .where('waiting', '=', true),
    )
    .orderBy('seen_at')
    .execute();
  const queue: (Ahead & { task: string; round: number })[] = [];
  for (const { workspace_id } of workspaces)
    queue.push(...(await queueIn(database, workspace_id, computer)));
  queue.sort((one, other) => one.round - other.round);
  const place = queue.findIndex(({ task }) => task === id);
  return queue.slice(0, Math.max(0, place));
}

/** What waits for the computer in one workspace. It takes up one of them each time it asks there. */
async function queueIn(database: Database, workspace_id: string, computer: Computer) {
  const { user_id, device_id, name, models, keeps_copies: keepsCopies } = computer;
  const closed = await closedWebsites(database, workspace_id, user_id);
  const websites = await database
    .selectFrom('websites')
    .select(['id', 'hosting_id'])
    .where('workspace_id', '=', workspace_id)
    .execute();
  const workable = websites.flatMap(({ id }) => (closed.has(id) ? [] : id));
  if (!workable.length) return [];
  const queue = await claimable(database, {
    workspaceId: workspace_id,
    userId: user_id,
    workable,
    claim: {
      deviceId: device_id,
      deviceName: name,
      capabilities: ['agent-source'],
      models,
      keepsCopies,
    },
  })
    .clearSelect()
    .select(['id', 'title', 'site_id'])
    .execute();
  return queue.flatMap(({ id: task, title, site_id }, round) => {
    const site = websites.find((website) => website.id === site_id);
    return site ? [{ ...site, task, round, title, workspace_id }] : [];
  });
}

const openAttempts = (database: Database) =>
  database
    .selectFrom('task_attempts')
    .innerJoin('tasks', 'tasks.id', 'task_id')
    .innerJoin('websites', 'websites.id', 'tasks.site_id')
    .select(['tasks.title', 'tasks.workspace_id', 'websites.id', 'hosting_id'])
    .where('ended_at', 'is', null)
    .limit(1);

interface Ahead {
  title: string;
  workspace_id: string;
  /** Of its website. */
  id: string;
  hosting_id: string;
}

/**
 * A computer serves several workspaces, and so may a website: only who sees the other Action reads what it is, and nobody
 * reads how many there are in a workspace that is not theirs.
 */
async function forActions(
  database: Database,
  ahead: readonly [Ahead, ...Ahead[]],
  viewerId: string,
) {
  const accesses = new Map<string, Access | undefined>();
  for (const id of new Set(ahead.map(({ workspace_id }) => workspace_id)))
    accesses.set(id, await readAccess(database, id, viewerId));
  const [{ title, workspace_id, ...site }] = ahead;
  const access = accesses.get(workspace_id);
  const isSeen = access && atLeast(access.toSite(site), 'view');
  const isCounted = ahead.length > 1 && [...accesses.values()].every(Boolean);
  return {
    reason: 'action' as const,
    ...(isSeen && { action: title }),
    ...(isCounted && { count: ahead.length }),
  };
}
