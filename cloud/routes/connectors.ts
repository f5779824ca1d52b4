import type { connectorRequests } from '../../shared/cloud/index.ts';
import type { Routes } from '../http/route.ts';
import { inWorkspace } from '../rights/index.ts';

export const connectorRoutes: Routes<typeof connectorRequests> = {
  ofWebsite: inWorkspace('see', async ({ database, parts, access }) => {
    const website = await database
      .selectFrom('websites')
      .select('status')
      .where('id', '=', parts.site)
      .executeTakeFirst();
    return { canEdit: access.edits, disabled: website?.status === 'disabled', connectors: [] };
  }),
};
