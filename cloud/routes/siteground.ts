import type { siteGroundRequests } from '../../shared/cloud/index.ts';
import {
  adoptWebsites,
  connectSiteGroundWebsite,
  prepareServerKey,
  recordServer,
  saveInventory,
  verifyServerKey,
} from '../hostings/index.ts';
import type { Routes } from '../http/route.ts';
import { inWorkspace } from '../rights/index.ts';
import { demandProvider } from './of-provider.ts';

const KIND = 'sitegroundAccess';

export const siteGroundRoutes: Routes<typeof siteGroundRequests> = {
  saveInventory: inWorkspace('edit', async (request) => {
    await demandProvider(request, 'siteground');
    const question = await saveInventory(request, request.parts.hosting, request.body);
    return question ? { question } : {};
  }),
  saveServer: inWorkspace('edit', async (request) => {
    await demandProvider(request, 'siteground');
    const { database, parts, body } = request;
    return { serverId: await recordServer(database, parts.hosting, body) };
  }),
  prepareAccess: inWorkspace('edit', async (request) => {
    const { parts, body } = request;
    const publicKey = await prepareServerKey(request, parts.hosting, KIND, body);
    return { keyName: `brightfen-${body.serverId}`, publicKey };
  }),
  verifyServer: inWorkspace('edit', async (request) => {
    const { parts, body } = request;
    const outcome = await verifyServerKey(request, parts.hosting, body);
    if ('error' in outcome) return { ok: false, error: outcome.error };
    adoptWebsites(request, parts.hosting, body.serverId).catch((error) =>
      console.error(`The website on server ${body.serverId} was not connected.`, error),
    );
    return { ok: true };
  }),
  connectWebsite: inWorkspace('edit', (request) =>
    connectSiteGroundWebsite(request, request.parts.hosting, request.body.siteId),
  ),
};
