import { REMOVE_WORD, type websiteRequests } from '../../shared/cloud/index.ts';
import { changedElsewhere, Refusal } from '../http/refusal.ts';
import type { Routes } from '../http/route.ts';
import { inWorkspace } from '../rights/index.ts';

export const websiteRoutes: Routes<typeof websiteRequests> = {
  disable: inWorkspace('manage', async (request) => {
    const { database, servers, parts, body } = request;
    const disabled = await database
      .updateTable('websites')
      .set((row) => ({
        former_status: row.ref('status'),
        status: 'disabled',
        lifecycle_revision: row('lifecycle_revision', '+', 1),
      }))
      .where('id', '=', parts.site)
      .where('lifecycle_revision', '=', body.expectedRevision)
      .where('status', '!=', 'disabled')
      .returning('id')
      .executeTakeFirst();
    if (!disabled) throw changedElsewhere('website');
    servers.endLapsed();
    return {};
  }),

  restore: inWorkspace('manage', async ({ database, parts, body: { expectedRevision } }) => {
    const restored = await database
      .updateTable('websites')
      .set((row) => ({
        status: row.fn.coalesce('former_status', row.val('not-connected')),
        former_status: null,
        lifecycle_revision: row('lifecycle_revision', '+', 1),
      }))
      .where('id', '=', parts.site)
      .where('lifecycle_revision', '=', expectedRevision)
      .where('status', '=', 'disabled')
      .returning('id')
      .executeTakeFirst();
    if (!restored) throw changedElsewhere('website');
    return {};
  }),

  remove: inWorkspace('manage', async ({ database, servers, parts, body }) => {
    const { name } = await database
      .selectFrom('websites')
      .select('name')
      .where('id', '=', parts.site)
      .executeTakeFirstOrThrow();
    if (body.confirmName !== name || body.confirmToken !== REMOVE_WORD)
      throw new Refusal(400, 'The website was not removed: its name was not confirmed.');
    const removed = await database
      .deleteFrom('websites')
      .where('id', '=', parts.site)
      .where('lifecycle_revision', '=', body.expectedRevision)
      .returning('id')
      .executeTakeFirst();
    if (!removed) throw changedElsewhere('website');
    servers.endLapsed();
    return {};
  }),
};
