import { z } from 'zod';

export const workspaceRole = z.enum(['owner', 'admin', 'editor', 'reviewer', 'support']);
export type WorkspaceRole = z.infer<typeof workspaceRole>;
