import type { admToolsRequests } from '../../shared/cloud/index.ts';
import { connectAccount, connectAdmWebsite, recheckAccount } from '../hostings/index.ts';
import type { Routes } from '../http/route.ts';
import { inWorkspace } from '../rights/index.ts';
import { demandProvider } from './of-provider.ts';

export const admToolsRoutes: Routes<typeof admToolsRequests> = {
  saveToken: inWorkspace('edit', async (request) => {
    await demandProvider(request, 'adm-tools');
    const { parts, body } = request;
    const question = await connectAccount(request, parts.hosting, body);
    return question ? { connected: false, question } : { connected: true };
  }),
  recheck: inWorkspace('edit', async (request) => {
    await demandProvider(request, 'adm-tools');
    return recheckAccount(request, request.parts.hosting);
  }),
  connectWebsite: inWorkspace('edit', async (request) => {
    await demandProvider(request, 'adm-tools');
    return connectAdmWebsite(request, request.parts.hosting, request.body);
  }),
};
