import type { goDaddyRequests } from '../../shared/cloud/index.ts';
import { prepareServerKey, recordServer, verifyGoDaddyWebsite } from '../hostings/index.ts';
import type { Routes } from '../http/route.ts';
import { inWorkspace } from '../rights/index.ts';
import { demandProvider } from './of-provider.ts';

export const goDaddyRoutes: Routes<typeof goDaddyRequests> = {
  saveServer: inWorkspace('edit', async (request) => {
    await demandProvider(request, 'godaddy');
    const { database, parts, body } = request;
    return { serverId: await recordServer(database, parts.hosting, body) };
  }),
  prepareAccess: inWorkspace('edit', async (request) => {
    await demandProvider(request, 'godaddy');
    const { parts, body } = request;
    const publicKey = await prepareServerKey(request, parts.hosting, 'godaddy', body);
    return { keyName: `brightfen-${body.serverId}`, publicKey };
  }),
  verifyWebsite: inWorkspace('edit', (request) =>
    verifyGoDaddyWebsite(request, request.parts.hosting, request.body),
  ),
};
