import { setTimeout as pause } from 'node:timers/promises';
import type { runningWorkRequests } from '../../shared/cloud/index.ts';
import type { Routes } from '../http/route.ts';
import { inWorkspace } from '../rights/index.ts';
import { runningWork } from '../website-access/index.ts';

/** One that puts back what it has begun takes longer. */
const PATIENCE = 5000;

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
    const commands = own.map(({ id }) => id);
    servers.stop(commands);
    // Most end at once, and whoever looks what goes on there next finds it so.
    await Promise.race([servers.untilEnded(commands), pause(PATIENCE, undefined, { ref: false })]);
    return {};
  }),
};
