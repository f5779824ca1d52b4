import type { AccessLevel, WorkspaceRole } from '../../shared/cloud/index.ts';
import { type Database, together } from '../database/index.ts';

interface Grant {
  hosting_id: string | null;
  site_id: string | null;
  access: AccessLevel;
}

const ORDER: readonly AccessLevel[] = ['none', 'view', 'context-edit', 'operate'];

export const atLeast = (level: AccessLevel, wanted: AccessLevel) =>
  ORDER.indexOf(level) >= ORDER.indexOf(wanted);
export const highest = (...levels: AccessLevel[]): AccessLevel =>
  ORDER[Math.max(...levels.map((level) => ORDER.indexOf(level)))] ?? 'none';

/** Roles that reach every hosting and website of their workspace. */
const EVERYTHING: readonly WorkspaceRole[] = ['owner', 'admin', 'support'];
const EDITORS: readonly WorkspaceRole[] = ['owner', 'admin', 'editor', 'support'];
/** Support looks after a workspace without signing in anywhere in its name. */
const CONNECTORS: readonly WorkspaceRole[] = ['owner', 'admin', 'editor'];
export const MANAGERS: readonly WorkspaceRole[] = ['owner', 'admin'];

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

  /** May change hostings, websites and schedules. */
  get edits(): boolean {
    return !this.shared && EDITORS.includes(this.role);
  }

  /** May connect the accounts of outside services that all websites use. */
  get connects(): boolean {
    return !this.shared && CONNECTORS.includes(this.role);
  }

  /** May change who belongs to the workspace, and take websites out of it. */
  get manages(): boolean {
    return !this.shared && MANAGERS.includes(this.role);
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

  toSite(site: { id: string; hosting_id: string }): AccessLevel {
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
      .select(['hosting_id', 'site_id', 'access'])
      .where('workspace_id', '=', workspaceId)
      .where('user_id', '=', userId)
      .where('access', '!=', 'none'),
  });
  const [member] = members;
  return member || grants.length ? new Access(workspaceId, member, grants) : undefined;
}
