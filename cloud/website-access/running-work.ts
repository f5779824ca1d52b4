import type { ChatCommand, RunningWork, User } from '../../shared/cloud/index.ts';
import type { Secrets } from '../base/secrets.ts';
import type { Database, Row } from '../database/index.ts';
import type { Sendable } from '../http/route.ts';
import { type Access, atLeast, readAccess } from '../rights/index.ts';
import { leftBehind, presentAccesses, runningCommands } from '../website-server/index.ts';

/** Who works on which of the workspace’s websites at this moment, and with what. */
export async function runningWork(database: Database, workspaceId: string): Promise<RunningWork[]> {
  // One that still makes its backup has no access yet.
  const attempts = await database
    .selectFrom('task_attempts')
    .innerJoin('tasks', 'tasks.id', 'task_id')
    .innerJoin('websites', 'websites.id', 'task_attempts.site_id')
    .innerJoin('users', 'users.id', 'task_attempts.user_id')
    .leftJoin('runner_devices', (join) =>
      join
        .onRef('runner_devices.workspace_id', '=', 'tasks.workspace_id')
        .onRef('runner_devices.user_id', '=', 'task_attempts.user_id')
        .onRef('runner_devices.device_id', '=', 'task_attempts.device_id'),
    )
    .select(({ fn }) => [
      fn.coalesce('run_id', 'task_attempts.id').as('id'),
      'websites.id as siteId',
      'hosting_id as hostingId',
      'websites.name as place',
      'task_attempts.user_id as userId',
      'users.name as person',
      'users.email',
      'tasks.title',
      'task_attempts.id as attempt',
      'backup',
      'runner_devices.name as computer',
    ])
    .where('tasks.workspace_id', '=', workspaceId)
    .where('ended_at', 'is', null)
    .execute();
  // Not every access is given back: whoever has lost the workspace can’t do that.
  const accesses = await presentAccesses(database)
    .innerJoin('websites', 'websites.id', 'project_runs.site_id')
    .innerJoin('users', 'users.id', 'project_runs.user_id')
    .leftJoin('chats', 'chats.id', 'project_runs.chat_id')
    .leftJoin('task_attempts', 'run_id', 'project_runs.id')
    .clearSelect()
    .select([
      'project_runs.id',
      'project_runs.site_id as siteId',
      'websites.hosting_id as hostingId',
      'websites.name as place',
      'project_runs.user_id as userId',
      'users.name as person',
      'users.email',
      'chats.title',
      'task_attempts.id as attempt',
    ])
    .where('project_runs.workspace_id', '=', workspaceId)
    .where('task_attempts.ended_at', 'is', null)
    .execute();
  const commands = await runningCommands(database)
    .innerJoin('hostings', 'hostings.id', 'server_commands.hosting_id')
    .leftJoin('websites', 'websites.id', 'server_commands.site_id')
    .innerJoin('users', 'users.id', 'server_commands.user_id')
    .leftJoin('chats', 'chats.id', 'server_commands.chat_id')
    .select(({ fn }) => [
      'server_commands.id as command',
      'run_id as id',
      'server_commands.site_id as siteId',
      'server_commands.hosting_id as hostingId',
      fn.coalesce('websites.name', 'hostings.name').as('place'),
      'server_commands.user_id as userId',
      'users.name as person',
      'users.email',
      'chats.title',
      'attempt_id as attempt',
    ])
    .where('server_commands.workspace_id', '=', workspaceId)
    .orderBy('begun_at')
    .execute();

  const all = new Map<string, RunningWork>();
  for (const found of [
    ...attempts.map(({ backup, computer, ...work }) => ({
      ...work,
      stops: true,
      backupOn: backup && computer,
    })),
    ...[...accesses, ...commands].map((work) => ({ ...work, stops: false, backupOn: null })),
  ]) {
    const { id, attempt, title, person, email, userId, hostingId, ...work } = found;
    const command = 'command' in work ? [work.command] : [];
    const known = all.get(id ?? '');
    if (known) known.commands.push(...command);
    else
      all.set(id ?? command[0] ?? '', {
        kind: attempt ? 'action' : title === null ? 'terminal' : 'conversation',
        // A conversation is its person's own.
        title: attempt ? (title ?? '') : '',
        person: { id: userId, name: person, email },
        siteId: work.siteId,
        hostingId: hostingId ?? '',
        place: work.place,
        stops: work.stops,
        backupOn: work.backupOn,
        commands: command,
      });
  }
  return [...all.values()];
}

interface Viewer {
  user: User;
  access: Access;
}

/** Whoever manages the workspace may end any command; others their own, for as long as they may work there. */
export const mayStop = (
  { user, access }: Viewer,
  command: Pick<Row<'server_commands'>, 'user_id' | 'site_id' | 'hosting_id'>,
): boolean => {
  const { user_id, site_id, hosting_id } = command;
  if (access.manages || user_id !== user.id || !hosting_id) return access.manages;
  return site_id
    ? atLeast(access.toSite({ id: site_id, hosting_id }), 'operate')
    : access.opens(hosting_id);
};

/** What the replies of a conversation have running on websites’ servers. */
export async function commandsOfChat(
  { database, secrets, user }: { database: Database; secrets: Secrets; user: User },
  chatId: string,
): Promise<Sendable<ChatCommand>[]> {
  const left = leftBehind(database).select('server_commands.id');
  const running = await runningCommands(database)
    .leftJoin('websites', 'websites.id', 'server_commands.site_id')
    .select(['server_commands.id', 'server_commands.workspace_id as workspaceId'])
    .select(['url as website', 'command'])
    .select(['server_commands.user_id', 'site_id', 'server_commands.hosting_id'])
    .select(['begun_at as begunAt', 'brings_back as restores'])
    .select(({ eb }) => eb('server_commands.id', 'in', left).$castTo<boolean>().as('isLeft'))
    .where('server_commands.chat_id', '=', chatId)
    .orderBy('begun_at')
    .execute();
  const all = running.map(async ({ user_id, site_id, hosting_id, command: sealed, ...others }) => {
    const access = await readAccess(database, others.workspaceId, user.id);
    const command = user_id === user.id && sealed && secrets.open(sealed);
    return {
      ...others,
      ...(command && { command }),
      mayStop: !!access && mayStop({ user, access }, { user_id, site_id, hosting_id }),
    };
  });
  return Promise.all(all);
}
