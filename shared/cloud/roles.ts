import { z } from 'zod';

export const workspaceRole = z.enum(['owner', 'admin', 'editor', 'reviewer', 'support']);
export type WorkspaceRole = z.infer<typeof workspaceRole>;

/** A person's part in a workspace. */
interface Part {
  role?: string | null | undefined;
  /** They are no member, and see only what is shared with them. */
  shared?: boolean | null | undefined;
}

const memberIn =
  (...roles: readonly WorkspaceRole[]) =>
  ({ role, shared }: Part): boolean =>
    !shared && roles.some((allowed) => allowed === role);

/** May change hostings, websites and schedules. */
export const editsWorkspace = memberIn('owner', 'admin', 'editor', 'support');
export const MANAGERS: readonly WorkspaceRole[] = ['owner', 'admin'];
/** May change who belongs to the workspace, and take websites out of it. */
export const managesWorkspace = memberIn(...MANAGERS);
/**
 * May connect the accounts of outside services that all websites use. Support looks after a workspace without signing
 * in anywhere in its name.
 */
export const connectsWorkspace = memberIn('owner', 'admin', 'editor');
