import type { Database } from '../database/index.ts';
import { Refusal } from '../http/refusal.ts';
import { type Access, atLeast, visibleSite, visibleSites } from '../rights/index.ts';

/** Accounts belong to the whole workspace, so an editor who sees only a part of it chooses none. */
export async function mayChoose(
  database: Database,
  access: Access,
  site: { id: string; hosting_id: string },
): Promise<boolean> {
  if (!access.edits || !atLeast(access.toSite(site), 'operate')) return false;
  if (access.everywhere === 'operate') return true;
  const { count } = await database
    .selectFrom('websites')
    .select((all) => all.fn.countAll<string>().as('count'))
    .where('workspace_id', '=', access.workspaceId)
    .executeTakeFirstOrThrow();
  return (await visibleSites(database, access)).length === Number(count);
}

/** The website, for somebody who may choose its accounts. */
export async function siteToChooseFor(
  database: Database,
  access: Access,
  siteId: string,
  otherwise = "Ask a workspace owner, admin or editor to change this website's connectors.",
) {
  const site = await visibleSite(database, access, siteId);
  if (await mayChoose(database, access, site)) return site;
  throw new Refusal(403, otherwise, 'site_edit_required');
}

export const siteDisabled = () =>
  new Refusal(
    409,
    'This website is disabled. Restore it under Connections to change its connectors.',
    'site_disabled',
  );
