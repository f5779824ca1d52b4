import { setTimeout as pause } from 'node:timers/promises';
import type { runningWorkRequests } from '../../shared/cloud/index.ts';
import { Refusal } from '../http/refusal.ts';
import type { Routes } from '../http/route.ts';
import { inWorkspace } from '../rights/index.ts';
import { commandsOfChat, mayStop, runningWork } from '../website-access/index.ts';

/** One that puts back what it has begun takes longer. */
const PATIENCE = 5000;

export const runningWorkRoutes: Routes<typeof runningWorkRequests> = {
  list: inWorkspace('manage', async ({ database, parts }) => ({
    work: await runningWork(database, parts.org),
  })),

  ofChat: inWorkspace('see', async (request) => ({
    commands: await commandsOfChat(request, request.parts.chat),
  })),

  stop: inWorkspace('see', async ({ database, servers, parts, body, user, access }) => {
    if (!body.commands.length) return {};
    const known = await database
      .selectFrom('server_commands')
      .select(['id', 'user_id', 'site_id', 'hosting_id'])
      .where('workspace_id', '=', parts.org)
      .where('id', 'in', body.commands)
      .execute();
    const commands = known
      .filter((command) => mayStop({ user, access }, command))
      .map(({ id }) => id);
    if (!access.manages && !commands.length)
      throw new Refusal(403, 'Your role in this workspace does not allow this.');
    servers.stop(commands);
    // Most end at once, and whoever looks what goes on there next finds it so.
    await Promise.race([servers.untilEnded(commands), pause(PATIENCE, undefined, { ref: false })]);
    return {};
  }),
};
