import type { runningWorkRequests } from '../../shared/cloud/index.ts';
import type { Routes } from '../http/route.ts';
import { inWorkspace } from '../rights/index.ts';
import { runningWork } from '../website-access/index.ts';

export const runningWorkRoutes: Routes<typeof runningWorkRequests> = {
  list: inWorkspace('manage', async ({ database, parts }) => ({
    work: await runningWork(database, parts.org),
  })),

  stop: inWorkspace('manage', async ({ database, servers, parts, body }) => {
    if (!body.commands.length) return {};
    const own = await database
      .selectFrom('server_commands')
      .select('id')
      .where('workspace_id', '=', parts.org)
      .where('id', 'in', body.commands)
      .execute();
    servers.stop(own.map(({ id }) => id));
    return {};
  }),
};
