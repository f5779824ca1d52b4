import type { RunningWork } from '../../shared/cloud/index.ts';
import type { Database } from '../database/index.ts';
import { liveAccesses, runningCommands } from '../website-server/index.ts';

/** Who works on which of the workspace’s websites at this moment, and with what. */
export async function runningWork(database: Database, workspaceId: string): Promise<RunningWork[]> {
  const accesses = await liveAccesses(database)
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
  for (const { id, attempt, title, person, email, userId, ...place } of [
    ...accesses,
    ...commands,
  ]) {
    const command = 'command' in place ? [place.command] : [];
    const known = all.get(id ?? '');
    if (known) known.commands.push(...command);
    else
      all.set(id ?? command[0] ?? '', {
        kind: attempt ? 'action' : title === null ? 'terminal' : 'conversation',
        // A conversation is its person's own.
        title: attempt ? (title ?? '') : '',
        person: { id: userId, name: person, email },
        siteId: place.siteId,
        hostingId: place.hostingId ?? '',
        place: place.place,
        commands: command,
      });
  }
  return [...all.values()];
}
