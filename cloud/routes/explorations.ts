import type { explorationRequests } from '../../shared/cloud/index.ts';
import { assertAsked } from '../agent-tools/index.ts';
import {
  beginExploration,
  cancelExploration,
  discoveryOf,
  exploreServer,
  refreshAccount,
} from '../hostings/index.ts';
import type { Routes } from '../http/route.ts';
import { inWorkspace } from '../rights/index.ts';
import { isOfProvider } from './of-provider.ts';

export const explorationRoutes: Routes<typeof explorationRequests> = {
  begin: inWorkspace('edit', async (request) => {
    const { database, user, parts, body } = request;
    if (await isOfProvider(request, 'adm-tools')) return refreshAccount(request, parts.hosting);
    return beginExploration(database, { hostingId: parts.hosting, userId: user.id, ...body });
  }),

  read: inWorkspace('see', async ({ database, parts }) => {
    const { connection } = await database
      .selectFrom('hostings')
      .select('connection')
      .where('id', '=', parts.hosting)
      .executeTakeFirstOrThrow();
    return discoveryOf(connection);
  }),

  explore: inWorkspace('edit', async (request) => {
    const { database, user, parts, body } = request;
    const { sourceChatId: chatId, incidentId: messageId } = body;
    await assertAsked(database, { userId: user.id, chatId, messageId });
    return exploreServer(request, { hostingId: parts.hosting, user }, body);
  }),

  cancel: inWorkspace('edit', async ({ database, parts }) => {
    await cancelExploration(database, parts.hosting, parts.discovery);
    return {};
  }),
};
