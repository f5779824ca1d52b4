import { randomUUID } from 'node:crypto';
import type { hostingRequests } from '../../shared/cloud/index.ts';
import { WEBSITE_FIELDS } from '../base/records.ts';
import { transaction } from '../database/index.ts';
import {
  checkServer,
  createSiteGroundKey,
  keepAccess,
  lockHosting,
  moveAndExplore,
  readIdentity,
  saveAccess,
  saveSiteGroundServer,
  verifyAndExplore,
  verifyWordPress,
} from '../hostings/index.ts';
import { answeredOnce } from '../http/answered-once.ts';
import { Refusal } from '../http/refusal.ts';
import type { Routes } from '../http/route.ts';
import { inWorkspace } from '../rights/index.ts';

type Asking = { parts: { hosting: string }; user: { id: string }; byAgent?: boolean };
const askedBy = ({ parts, user, byAgent = false }: Asking) => ({
  byAgent,
  hostingId: parts.hosting,
  userId: user.id,
});

export const hostingRoutes: Routes<typeof hostingRequests> = {
  create: inWorkspace('edit', ({ database, user, access, body }) => {
    const { requestId = randomUUID(), ...hosting } = body;
    const workspace_id = access.workspaceId;
    return transaction(database, async (open) => {
      const made = await answeredOnce(open, { requestId, userId: user.id }, async () => {
        const { id } = await open
          .insertInto('hostings')
          .values({ workspace_id, ...hosting })
          .returning('id')
          .executeTakeFirstOrThrow();
        // Whoever adds a hosting works on it, also where the role alone does not reach it.
        if (access.everywhere !== 'operate')
          await open
            .insertInto('resource_grants')
            .values({
              workspace_id,
              user_id: user.id,
              hosting_id: id,
              site_id: null,
              access: 'operate',
              is_given: false,
            })
            .execute();
        return { ok: true as const, id };
      });
      await open
        .updateTable('hostings')
        .set(hosting)
        .where((hostings) => hostings.and({ id: made.id, workspace_id }))
        .execute();
      return made;
    });
  }),

  connectionContext: inWorkspace('see', async ({ database, parts }) => {
    const { provider, status, connection } = await database
      .selectFrom('hostings')
      .select(['provider', 'status', 'connection'])
      .where('id', '=', parts.hosting)
      .executeTakeFirstOrThrow();
    const sites = await database
      .selectFrom('websites')
      .select(WEBSITE_FIELDS)
      .where('hosting_id', '=', parts.hosting)
      .orderBy('created_at')
      .execute();
    return { host: { provider, status }, connection, sites };
  }),

  remove: inWorkspace('edit', ({ database, parts }) =>
    transaction(database, async (open) => {
      // A website that is being added at this moment would go with it.
      await lockHosting(open, parts.hosting);
      const linked = await open
        .selectFrom('websites')
        .select('id')
        .where('hosting_id', '=', parts.hosting)
        .limit(1)
        .executeTakeFirst();
      if (linked)
        throw new Refusal(
          409,
          'Remove this hosting’s websites first, or move them to another one.',
        );
      await open.deleteFrom('hostings').where('id', '=', parts.hosting).execute();
      return {};
    }),
  ),

  saveAccess: inWorkspace('edit', async (request) => {
    await saveAccess(request, request.parts.hosting, request.body);
    return { ok: true };
  }),
  keepAccess: inWorkspace('edit', async (request) => {
    await keepAccess(request, request.parts.hosting);
    return {};
  }),
  readIdentity: inWorkspace('edit', (request) => readIdentity(request, request.parts.hosting)),
  verifyServer: inWorkspace('edit', (request) =>
    verifyAndExplore(request, askedBy(request), request.body),
  ),
  checkServer: inWorkspace('edit', (request) =>
    checkServer(request, request.parts.hosting, request.body),
  ),
  moveServer: inWorkspace('edit', (request) =>
    moveAndExplore(request, askedBy(request), request.body.server),
  ),
  verifyWordPress: inWorkspace('edit', (request) =>
    verifyWordPress(request, request.parts.hosting, request.body),
  ),

  createSiteGroundKey: inWorkspace('edit', async (request) => {
    await createSiteGroundKey(request, request.parts.hosting);
    return {};
  }),
  saveSiteGroundServer: inWorkspace('edit', async (request) => {
    await saveSiteGroundServer(request, request.parts.hosting, request.body);
    return { ok: true };
  }),

  rename: inWorkspace('edit', async ({ database, parts, body: { name } }) => {
    await database.updateTable('hostings').set({ name }).where('id', '=', parts.hosting).execute();
    return {};
  }),
};
