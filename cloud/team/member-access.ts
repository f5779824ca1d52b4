import {
  type AccessChange,
  hasOwnServerAccess,
  type MemberAccess,
} from '../../shared/cloud/index.ts';
import { keyState } from '../base/records.ts';
import type { Database } from '../database/index.ts';
import { notFound, Refusal } from '../http/refusal.ts';
import { highest, readAccess } from '../rights/index.ts';
import { codeReachedAnyway } from './reached-code.ts';

/** What one member may do in the workspace, as a manager of it sees and changes it. */
export async function readMemberAccess(
  database: Database,
  workspace: string,
  userId: string,
  viewerId: string,
): Promise<MemberAccess> {
  const member = await database
    .selectFrom('members')
    .innerJoin('users', 'users.id', 'user_id')
    .select(['email', 'role', 'all_sites', 'access_revision'])
    .where('workspace_id', '=', workspace)
    .where('user_id', '=', userId)
    .executeTakeFirst();
  const access = await readAccess(database, workspace, userId);
  if (!member || !access) throw notFound('teammate');
  const hostings = await database
    .selectFrom('hostings')
    .select(['id', 'name'])
    .where('workspace_id', '=', workspace)
    .orderBy('created_at')
    .execute();
  const sites = await database
    .selectFrom('websites')
    .innerJoin('hostings', 'hostings.id', 'hosting_id')
    .leftJoin('website_grants as account', 'account.site_id', 'websites.id')
    .leftJoin('website_keys as login', 'login.site_id', 'websites.id')
    .select([
      'websites.id',
      'websites.name',
      'websites.status',
      'hosting_id',
      'hostings.name as hostingName',
      'study_status',
      'account.state',
      'account.enforcement',
      'login.state as login',
      'look_again_at',
    ])
    .where('websites.workspace_id', '=', workspace)
    .orderBy('websites.created_at')
    .execute();

  const { email, role, all_sites, access_revision } = member;
  return {
    reachesAnyway: await codeReachedAnyway(database, { workspaceId: workspace, userId }),
    member: { email, role, all_sites },
    editable: access.everywhere !== 'operate',
    roleEditable: userId !== viewerId && role !== 'owner' && role !== 'support',
    revision: access_revision,
    hostings: hostings.map(({ id, name }) => ({
      id,
      name,
      direct: access.directly('hosting_id', id),
      inherited: access.everywhere,
      effective: access.toHosting(id),
      totalSites: sites.filter(({ hosting_id }) => hosting_id === id).length,
    })),
    sites: sites.map(({ id, name, hosting_id, hostingName, study_status, ...site }) => {
      const fromHosting = access.directly('hosting_id', hosting_id);
      const fromWorkspace = highest(access.everywhere, all_sites ? 'view' : 'none');
      const inherited = highest(fromHosting, fromWorkspace);
      const { state, enforcement, login, look_again_at } = site;
      return {
        id,
        name,
        direct: access.directly('site_id', id),
        inherited,
        inheritedFrom: inherited === fromWorkspace ? ('workspace' as const) : ('hosting' as const),
        hostingName,
        effective: access.toSite({ id, hosting_id }),
        connectionReady: site.status === 'verified' && state !== 'revoked',
        study_status,
        nativeSupported: hasOwnServerAccess(
          login ? { state: keyState({ state: login, look_again_at }) } : undefined,
          state && enforcement ? { state, enforcement } : undefined,
        ),
      };
    }),
  };
}

export async function setDirectAccess(
  open: Database,
  workspace: string,
  userId: string,
  before: MemberAccess,
  { kind, id, access }: Extract<AccessChange, { kind: 'hosting' | 'site' }>,
): Promise<void> {
  const column = kind === 'hosting' ? 'hosting_id' : 'site_id';
  if (!(kind === 'hosting' ? before.hostings : before.sites).some((thing) => thing.id === id))
    throw notFound(kind === 'hosting' ? 'hosting' : 'website');
  const site = kind === 'site' && before.sites.find((known) => known.id === id);
  if (site && access === 'operate' && !site.nativeSupported && site.direct !== 'operate')
    throw new Refusal(400, `Access to this website comes with ${site.hostingName}.`);
  await open
    .deleteFrom('resource_grants')
    .where('user_id', '=', userId)
    .where(column, '=', id)
    .execute();
  if (access === 'none') return;
  await open
    .insertInto('resource_grants')
    .values({
      workspace_id: workspace,
      user_id: userId,
      hosting_id: kind === 'hosting' ? id : null,
      site_id: kind === 'site' ? id : null,
      access,
    })
    .execute();
}
