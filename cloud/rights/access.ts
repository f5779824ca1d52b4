import {
  type AccessLevel,
  connectsWorkspace,
  editsWorkspace,
  managesWorkspace,
  type WorkspaceRole,
} from '../../shared/cloud/index.ts';
import { type Database, together } from '../database/index.ts';

interface Grant {
  hosting_id: string | null;
  site_id: string | null;
  access: AccessLevel;
  /** By somebody else, and not by adding the hosting themselves. */
  is_given: boolean;
}

interface Site {
  id: string;
  hosting_id: string;
}

const ORDER: readonly AccessLevel[] = ['none', 'view', 'context-edit', 'operate'];

export const atLeast = (level: AccessLevel, wanted: AccessLevel) =>
  ORDER.indexOf(level) >= ORDER.indexOf(wanted);
export const highest = (...levels: AccessLevel[]): AccessLevel =>
  ORDER[Math.max(...levels.map((level) => ORDER.indexOf(level)))] ?? 'none';

/** Roles that reach every hosting and website of their workspace. */
const EVERYTHING: readonly WorkspaceRole[] = ['owner', 'admin', 'support'];

/** What one person may do in one workspace: by their role, and by what was shared with them. */
export class Access {
  readonly workspaceId: string;
  readonly role: WorkspaceRole;
  /** The person is no member, and sees only what is shared with them. */
  readonly shared: boolean;
  readonly allSites: boolean;
  readonly #grants: readonly Grant[];

  constructor(
    workspaceId: string,
    member: { role: WorkspaceRole; all_sites: boolean } | undefined,
    grants: readonly Grant[],
  ) {
    this.workspaceId = workspaceId;
    this.role = member?.role ?? 'reviewer';
    this.shared = !member;
    this.allSites = member?.all_sites ?? false;
    this.#grants = grants;
  }

  get edits(): boolean {
    return editsWorkspace(this);
  }

  get connects(): boolean {
    return connectsWorkspace(this);
  }

  get manages(): boolean {
    return managesWorkspace(this);
  }

  /** The level that comes with the workspace role. */
  get everywhere(): AccessLevel {
    return !this.shared && EVERYTHING.includes(this.role) ? 'operate' : 'none';
  }

  directly(kind: 'hosting_id' | 'site_id', id: string): AccessLevel {
    return this.#grants.find((grant) => grant[kind] === id)?.access ?? 'none';
  }

  toHosting(id: string): AccessLevel {
    return highest(this.everywhere, this.directly('hosting_id', id));
  }

  /** Whether they may sign in to the hosting's server, and so reach all that lies there. */
  opens(hostingId: string): boolean {
    return atLeast(this.toHosting(hostingId), 'operate');
  }

  /** Whether somebody has let them in to more than single websites. */
  get isTrusted(): boolean {
    const given = this.#grants.filter(({ hosting_id, is_given }) => hosting_id && is_given);
    return atLeast(highest(this.everywhere, ...given.map(({ access }) => access)), 'operate');
  }

  toSite(site: Site): AccessLevel {
    return highest(
      this.toHosting(site.hosting_id),
      this.directly('site_id', site.id),
      this.allSites ? 'view' : 'none',
    );
  }
}

/** Nothing when the person has no part in the workspace. */
export async function readAccess(
  database: Database,
  workspaceId: string,
  userId: string,
): Promise<Access | undefined> {
  const { members, grants } = await together(database, {
    members: database
      .selectFrom('current_members')
      .select(['role', 'all_sites'])
      .where('workspace_id', '=', workspaceId)
      .where('user_id', '=', userId),
    grants: database
      .selectFrom('resource_grants')
      .select(['hosting_id', 'site_id', 'access', 'is_given'])
      .where('workspace_id', '=', workspaceId)
      .where('user_id', '=', userId)
      .where('access', '!=', 'none'),
  });
  const [member] = members;
  return member || grants.length ? new Access(workspaceId, member, grants) : undefined;
}
