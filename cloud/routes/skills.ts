import type { skillRequests } from '../../shared/cloud/index.ts';
import type { Routes } from '../http/route.ts';
import { inWorkspace } from '../rights/index.ts';

export const skillRoutes: Routes<typeof skillRequests> = {
  ofWebsite: inWorkspace('see', async ({ parts }) => ({
    orgId: parts.org,
    siteId: parts.site,
    bindings: [],
  })),
};
