import type { copyRequests } from '../../shared/cloud/index.ts';
import { beginnerAt } from '../actions/index.ts';
import {
  acceptLinks,
  closedByRestore,
  knownLinks,
  lastRestore,
  putBack,
  waysBack,
} from '../copies/index.ts';
import { tryRefused } from '../hostings/index.ts';
import type { Routes } from '../http/route.ts';
import { inWorkspace, signedIn } from '../rights/index.ts';

export const copyRoutes: Routes<typeof copyRequests> = {
  waysBack: signedIn(async ({ database, user }) => ({
    backups: await waysBack(database, user.id),
  })),
  source: inWorkspace('work', async (request) => {
    const { exports, database, parts, user } = request;
    const place = { org: parts.org, siteId: parts.site, userId: user.id };
    await tryRefused(request, place.siteId, await beginnerAt(database, place));
    return exports.source(place);
  }),
  operate: inWorkspace('work', ({ exports, parts: { org, site, operation }, user, body }) =>
    exports.operate(operation, { org, siteId: site, userId: user.id }, body),
  ),
  lastRestore: inWorkspace('work', async ({ database, parts }) => ({
    last: await lastRestore(database, parts.site),
  })),
  closedByRestore: inWorkspace('see', async ({ database, access }) => ({
    websites: await closedByRestore(database, access),
  })),
  putBack: inWorkspace('work', async (request) => {
    await putBack(request, request.parts.site);
    return {};
  }),
  links: inWorkspace('see', async ({ database, parts }) => ({
    links: await knownLinks(database, parts.site),
  })),
  acceptLinks: inWorkspace('edit', async ({ database, parts, user, body }) => {
    await acceptLinks(database, parts.site, user.id, body.links);
    return {};
  }),
};
