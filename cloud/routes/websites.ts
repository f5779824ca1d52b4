import { REMOVE_WORD, stagingRoute, type websiteRequests } from '../../shared/cloud/index.ts';
import { endLostAccess } from '../agent-tools/index.ts';
import { WEBSITE_FIELDS } from '../base/records.ts';
import type { Database } from '../database/index.ts';
import { demandHarmless, NOT_STAGING } from '../delivery/index.ts';
import {
  addAdmWebsite,
  addSiteGroundWebsite,
  addWebsite,
  checkKey,
  findLostWebsites,
  IN_WORKSPACE,
  keyToWithdraw,
  setAddress,
  setEnvironment,
  setFolder,
  soon,
} from '../hostings/index.ts';
import { changedElsewhere, notFound, Refusal } from '../http/refusal.ts';
import type { Routes } from '../http/route.ts';
import { type Access, demandWork, inWorkspace, visibleSites } from '../rights/index.ts';

export const websiteRoutes: Routes<typeof websiteRequests> = {
  create: inWorkspace('edit', async (request) => {
    const { database, access, body } = request;
    const hosting = await database
      .selectFrom('hostings')
      .select('id')
      .where('id', '=', body.hostingId)
      .where('workspace_id', '=', access.workspaceId)
      .executeTakeFirst();
    if (!hosting || !access.opens(hosting.id)) throw notFound('hosting');
    if ('stagingOf' in body && body.stagingOf) await demandWork(database, access, body.stagingOf);
    const added = await ('provider' in body
      ? addSiteGroundWebsite(request, access.workspaceId, body)
      : 'discoveredWebsiteId' in body
        ? addAdmWebsite(request, access.workspaceId, body)
        : addWebsite(request, access.workspaceId, body));
    if ('existing' in added && !(await visibleSites(database, access)).includes(added.existing))
      return { ok: false as const, error: IN_WORKSPACE };
    if ('error' in added) return { ok: false as const, ...added };
    const site = await database
      .selectFrom('websites')
      .select(WEBSITE_FIELDS)
      .where('id', '=', added.id)
      .executeTakeFirstOrThrow();
    return { ok: true as const, ...site };
  }),

  protectStaging: inWorkspace('work', async (request) => {
    try {
      await demandHarmless(request, request.parts.site);
      return {};
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      return error.code === NOT_STAGING ? {} : { problem: error.message };
    }
  }),

  setEnvironment: inWorkspace('edit', async (request) => {
    const { database, access, parts, body } = request;
    const { server_id } = await placeOf(database, parts.site);
    if (body.serverId !== server_id) await demandHosting(database, access, parts.site);
    await setEnvironment(request, access, parts.site, body);
    await endLostAccess(request, parts.org);
    return {};
  }),

  setAddress: inWorkspace('edit', async ({ database, access, parts, body }) => {
    const { url } = await placeOf(database, parts.site);
    if (body.url !== url) await demandHosting(database, access, parts.site);
    return setAddress(database, parts.site, body);
  }),

  setFolder: inWorkspace('edit', async (request) => {
    const { database, access, parts, body } = request;
    await demandHosting(database, access, parts.site);
    return setFolder(request, parts.site, body.sitePath, body.otherAddress);
  }),

  checkKey: inWorkspace('edit', (request) => soon(checkKey(request, request.parts.site))),

  disable: inWorkspace('manage', async (request) => {
    const { database, parts, body } = request;
    // A disabled website has no Actions until it is restored.
    const live = await triedHereFirst(database, parts.site, ['disabled']);
    if (live)
      throw new Refusal(
        409,
        `The Actions of ${live} are tried on this website first. Choose another workflow for them, then disable it.`,
      );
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
    await endLostAccess(request, parts.org);
    return {};
  }),

  restore: inWorkspace('manage', async (request) => {
    const { database, parts, body } = request;
    const restored = await database
      .updateTable('websites')
      .set((row) => ({
        status: row.fn.coalesce('former_status', row.val('not-connected')),
        former_status: null,
        lifecycle_revision: row('lifecycle_revision', '+', 1),
      }))
      .where('id', '=', parts.site)
      .where('lifecycle_revision', '=', body.expectedRevision)
      .where('status', '=', 'disabled')
      .returning('status')
      .executeTakeFirst();
    if (!restored) throw changedElsewhere('website');
    if (restored.status !== 'verified') await findLostWebsites(request, parts.site);
    return {};
  }),

  remove: inWorkspace('manage', async (request) => {
    const { database, servers, parts, body } = request;
    const { name } = await database
      .selectFrom('websites')
      .select('name')
      .where('id', '=', parts.site)
      .executeTakeFirstOrThrow();
    if (body.confirmName !== name || body.confirmToken !== REMOVE_WORD)
      throw new Refusal(400, 'The website was not removed: its name was not confirmed.');
    const live = await triedHereFirst(database, parts.site);
    if (live)
      throw new Refusal(
        409,
        `The Actions of ${live} are tried on this website first. Choose another workflow for them, then remove it.`,
      );
    const withdrawKey = await keyToWithdraw(request, parts.site);
    const removed = await database
      .deleteFrom('websites')
      .where('id', '=', parts.site)
      .where('lifecycle_revision', '=', body.expectedRevision)
      .returning('id')
      .executeTakeFirst();
    if (!removed) throw changedElsewhere('website');
    servers.endLapsed();
    withdrawKey();
    return {};
  }),
};

const placeOf = (database: Database, siteId: string) =>
  database
    .selectFrom('websites')
    .leftJoin('site_environments', 'site_id', 'websites.id')
    .select(['url', 'hosting_id', 'server_id'])
    .where('websites.id', '=', siteId)
    .executeTakeFirstOrThrow();

/** By the hosting's login, another folder or address may be another client's website. */
async function demandHosting(database: Database, access: Access, siteId: string) {
  const { hosting_id } = await placeOf(database, siteId);
  if (!access.opens(hosting_id))
    throw new Refusal(
      403,
      'Only people who may open this website’s hosting can change its address, folder or server.',
    );
}

/** The website whose Actions are tried on this one, if there is any beside those of this status. */
async function triedHereFirst(database: Database, siteId: string, without: string[] = []) {
  const settings = await database
    .selectFrom('workflow_settings')
    .innerJoin('websites', 'websites.id', 'site_id')
    .select(['name', 'status', 'delivery'])
    .where(({ eb, ref }) => eb(ref('delivery', '->>').key('stagingSiteId'), '=', siteId))
    .where('site_id', '!=', siteId)
    .execute();
  return settings.find(
    ({ delivery, status }) => stagingRoute(delivery.mode) && !without.includes(status),
  )?.name;
}
