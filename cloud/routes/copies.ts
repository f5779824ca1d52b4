import type { copyRequests } from '../../shared/cloud/index.ts';
import type { Routes } from '../http/route.ts';
import { inWorkspace } from '../rights/index.ts';

export const copyRoutes: Routes<typeof copyRequests> = {
  source: inWorkspace('work', ({ exports, parts: { org, site }, user }) =>
    exports.source({ org, siteId: site, userId: user.id }),
  ),
  operate: inWorkspace('work', ({ exports, parts: { org, site, operation }, user, body }) =>
    exports.operate(operation, { org, siteId: site, userId: user.id }, body),
  ),
};
