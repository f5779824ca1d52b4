import { setTimeout as pause } from 'node:timers/promises';
import { copyReleased, copyRequests, filled } from '../../../shared/cloud/index.ts';
import { parseKnown } from '../../../shared/known-fields.ts';
import type { BackupCall } from './call.ts';

/** Tells the service that it need not keep an export any longer, until it has heard. */
export async function releaseExport(call: BackupCall, operationId: string, binding: string) {
  const { orgId: org, siteId: site } = call.request;
  const body = { binding, request: { action: 'release' } } as const;
  const order = filled(copyRequests.operate, { org, site, operation: operationId, body });
  while (!parseKnown(copyReleased, await call.ask(order)).released)
    await call.during(undefined, (signal) => pause(500, undefined, { signal }));
}
