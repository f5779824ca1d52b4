import type { cloudwaysRequests } from '../../shared/cloud/index.ts';
import {
  cancelHandoff,
  forgetProviderToken,
  listApplications,
  openHandoff,
  providerToken,
  readinessOf,
  receiveToken,
  selectApplication,
  verifyApplication,
} from '../hostings/index.ts';
import type { Routes } from '../http/route.ts';
import { inWorkspace } from '../rights/index.ts';
import { demandProvider } from './of-provider.ts';

interface RunRequest {
  parts: { hosting: string };
  user: { id: string };
  body: { runId: string };
}
const runOf = ({ parts, user, body: { runId } }: RunRequest) => ({
  hostingId: parts.hosting,
  userId: user.id,
  runId,
});

export const cloudwaysRoutes: Routes<typeof cloudwaysRequests> = {
  status: inWorkspace('see', async (request) => ({
    setupAvailable: true,
    accountAuthorized: (await providerToken(request, request.parts.hosting)) !== undefined,
  })),
  disconnect: inWorkspace('edit', async (request) => {
    await demandProvider(request, 'cloudways');
    await forgetProviderToken(request, request.parts.hosting);
    return { disconnected: true as const };
  }),
  open: inWorkspace('edit', async (request) => {
    await demandProvider(request, 'cloudways');
    return openHandoff(request, runOf(request));
  }),
  saveToken: inWorkspace('edit', async (request) => {
    await receiveToken(request, runOf(request), request.body.envelope);
    return { received: true as const };
  }),
  applications: inWorkspace('edit', (request) =>
    listApplications(request, runOf(request), request.body),
  ),
  select: inWorkspace('edit', async (request) => {
    await selectApplication(request, runOf(request), request.body.applicationId);
    return { selected: true as const };
  }),
  sshReadiness: inWorkspace('edit', async (request) => ({
    result: await readinessOf(request, runOf(request)),
  })),
  verifyWebsite: inWorkspace('edit', (request) => verifyApplication(request, runOf(request))),
  cancel: inWorkspace('edit', async (request) => {
    await cancelHandoff(request.database, runOf(request));
    return {};
  }),
};
