import type { studyRequests } from '../../shared/cloud/index.ts';
import { notFound } from '../http/refusal.ts';
import type { Routes } from '../http/route.ts';
import { inWorkspace } from '../rights/index.ts';
import { enrollStudy, prepareStudy, recordStudy, studyProgress } from '../study/index.ts';

export const studyRoutes: Routes<typeof studyRequests> = {
  progress: inWorkspace('see', ({ database, access, parts, user }) =>
    studyProgress(database, access, { siteId: parts.site, userId: user.id }),
  ),

  enroll: inWorkspace('edit', async (request) => {
    await enrollStudy(request, placeOf(request));
    return {};
  }),

  prepare: inWorkspace('edit', (request) => prepareStudy(request, placeOf(request), request.body)),

  record: inWorkspace('edit', (request) => recordStudy(request, placeOf(request), request.body)),

  // Earlier methods kept drafts apart from the context. There are none of them here.
  recover: inWorkspace('edit', async ({ body }) => {
    if (body.path) throw notFound('draft');
    return { drafts: [] };
  }),
};

const placeOf = ({
  access,
  parts,
  user,
}: {
  access: { workspaceId: string };
  parts: { site: string };
  user: { id: string };
}) => ({ workspaceId: access.workspaceId, siteId: parts.site, userId: user.id });
