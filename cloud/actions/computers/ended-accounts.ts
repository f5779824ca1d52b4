import { providerId } from '../../../shared/runs/index.ts';
import type { Database } from '../../database/index.ts';
import { LONGEST_ABSENCE } from './abandoned.ts';
import { computersOf } from './computers.ts';
import { runnersOf } from './workers.ts';

/** What has ended of the AI accounts on a person's computers, as far as work waits for them there. */
export async function endedAccounts(
  database: Database,
  { workspaceId, userId }: { workspaceId: string; userId: string },
) {
  const computers = await computersOf(database, workspaceId);
  const accounts = computers
    .filter(({ user_id, seen_at }) => user_id === userId && +seen_at > Date.now() - LONGEST_ABSENCE)
    .flatMap(({ device_id, name, ended }) =>
      providerId.options.flatMap((provider) => {
        const ending = ended[provider];
        return ending ? { deviceId: device_id, computer: name, provider, ended: ending } : [];
      }),
    );
  if (!accounts.length) return accounts;
  const waiting = await database
    .selectFrom('tasks')
    .leftJoin('schedule_runs', 'schedule_runs.task_id', 'tasks.id')
    .leftJoin('schedules', 'schedules.id', 'schedule_id')
    .leftJoin('site_agents', 'site_agents.id', 'site_agent_id')
    .select(['tasks.user_id as userId', 'tasks.selection', 'runner_policy'])
    .where('tasks.workspace_id', '=', workspaceId)
    .where('waiting', '=', true)
    .execute();
  // An agent's round is nobody's while none of its runners can take it up.
  const workers = waiting.flatMap(({ runner_policy, ...own }) =>
    own.userId ? [own] : runnersOf(runner_policy, computers),
  );
  return accounts.filter(({ provider }) =>
    workers.some((worker) => worker.userId === userId && worker.selection?.provider === provider),
  );
}
